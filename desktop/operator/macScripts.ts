/** Scripts for `osascript -l JavaScript`; the answer is what the last expression or `run` gives. */

export const FRONT_APP = `
ObjC.import("AppKit");
ObjC.unwrap($.NSWorkspace.sharedWorkspace.frontmostApplication.localizedName) || "";
`;

/**
 * Reads both permissions without prompting the person, so it can be asked before each start.
 * bindFunction declares the result and argument types of a C function, which the script needs
 * before calling it through $. The JSON text is the last expression, so osascript prints it and
 * permissions in macControl.ts parses it; the keys screen and accessibility have to match there.
 * Boolean makes plain values of the bridged results, so that stringify writes true or false.
 */
export const PERMISSIONS = `
ObjC.import("ApplicationServices");
ObjC.bindFunction("CGPreflightScreenCaptureAccess", ["bool", []]);
ObjC.bindFunction("AXIsProcessTrusted", ["bool", []]);
JSON.stringify({
  screen: Boolean($.CGPreflightScreenCaptureAccess()),
  accessibility: Boolean($.AXIsProcessTrusted()),
});
`;

/**
 * Makes the same check as AXIsProcessTrusted, but the prompt option lets the system show its own
 * dialog when the application isn't trusted yet. The call returns at once and doesn't wait for the
 * person, so requestPermission resolves before there is an answer and the permissions have to be
 * read again later. The outer $( ) turns the JavaScript object into a dictionary object, which is
 * why the argument is bound as "id".
 */
export const REQUEST_ACCESSIBILITY = `
ObjC.import("ApplicationServices");
ObjC.bindFunction("AXIsProcessTrustedWithOptions", ["bool", ["id"]]);
$.AXIsProcessTrustedWithOptions($({ AXTrustedCheckOptionPrompt: true }));
`;

/** Takes one input command as JSON. The numbers are the event types, fields and masks of Quartz events. */
export const INPUT = `
ObjC.import("AppKit");
ObjC.import("CoreGraphics");

const HID_EVENT_TAP = 0;
const MOUSE_MOVED = 5;
const BUTTONS = { left: { id: 0, down: 1, up: 2 }, right: { id: 1, down: 3, up: 4 } };
const CLICK_STATE = 1;
const SCROLL_WHEEL = 22;
const SCROLL_FIELDS = { delta: 11, isContinuous: 88, pixels: 96 };
const V_KEY = 9;
const COMMAND = 0x100000;

const post = (event) => $.CGEventPost(HID_EVENT_TAP, event);
const mouse = (type, point, button) => $.CGEventCreateMouseEvent($(), type, point, button);

function move(point) {
  post(mouse(MOUSE_MOVED, point, BUTTONS.left.id));
  delay(0.05);
}

function click(command) {
  const point = { x: command.x, y: command.y };
  const button = BUTTONS[command.button];
  move(point);
  for (let count = 1; count <= command.clicks; count++) {
    for (const type of [button.down, button.up]) {
      const event = mouse(type, point, button.id);
      $.CGEventSetIntegerValueField(event, CLICK_STATE, count);
      post(event);
    }
    delay(0.04);
  }
}

function scroll(command) {
  move({ x: command.x, y: command.y });
  const event = $.CGEventCreate($());
  $.CGEventSetType(event, SCROLL_WHEEL);
  $.CGEventSetIntegerValueField(event, SCROLL_FIELDS.isContinuous, 1);
  $.CGEventSetIntegerValueField(event, SCROLL_FIELDS.delta, Math.round(-command.dy / 10));
  $.CGEventSetIntegerValueField(event, SCROLL_FIELDS.pixels, -command.dy);
  post(event);
}

function key(command) {
  for (const isDown of [true, false]) {
    const event = $.CGEventCreateKeyboardEvent($(), command.code, isDown);
    $.CGEventSetFlags(event, command.flags);
    post(event);
  }
}

function paste(command) {
  const board = $.NSPasteboard.generalPasteboard;
  const before = ObjC.unwrap(board.stringForType($.NSPasteboardTypeString));
  board.clearContents;
  board.setStringForType($(command.text), $.NSPasteboardTypeString);
  delay(0.05);
  key({ code: V_KEY, flags: COMMAND });
  delay(0.25);
  board.clearContents;
  if (before !== undefined) board.setStringForType($(before), $.NSPasteboardTypeString);
}

function run(argv) {
  const command = JSON.parse(argv[0]);
  ({ click, scroll, key, paste })[command.kind](command);
  return "ok";
}
`;
