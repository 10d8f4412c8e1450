// The shell calls the browser's extension interfaces from within this worker.

// Connections made in advance follow no page's policy, and the name of a host alone can carry a secret away.
chrome.privacy.network.networkPredictionEnabled.set({ value: false });
