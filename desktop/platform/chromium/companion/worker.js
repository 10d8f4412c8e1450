// The shell calls the browser's extension interfaces in here and hears of these events through the
// function `tellShell`, which it adds when it connects.
const tell = (event, ...args) => globalThis.tellShell?.(JSON.stringify([event, ...args]));

const anyWindow = { windowTypes: ["app", "popup", "normal"] };
chrome.windows.onFocusChanged.addListener((id) => tell("focus", id), anyWindow);
chrome.windows.onBoundsChanged.addListener((window) => tell("bounds", window));
chrome.tabs.onZoomChange.addListener(({ tabId, newZoomFactor }) => tell("zoom", tabId, newZoomFactor));
chrome.system.display.onDisplayChanged.addListener(() => tell("displays"));
chrome.notifications.onClicked.addListener((id) => tell("notification", id, true));
chrome.notifications.onClosed.addListener((id) => tell("notification", id, false));
