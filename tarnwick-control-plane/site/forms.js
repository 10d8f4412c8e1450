// A second press on a slow line, and a reload when no answer came, send the same again. Under one name it is done once.
const FIELD = "request_id";

/** Browsers give no `randomUUID` to a page without encryption. */
const newName = () => crypto.getRandomValues(new Uint32Array(4)).join("-");

let sent = {};

document.addEventListener("submit", ({ target: form, submitter }) => {
  if (form.method !== "post") return;
  form.querySelector(`[name=${FIELD}]`)?.remove();
  const content = new URLSearchParams(new FormData(form, submitter)).toString();
  if (form !== sent.form || content !== sent.content) sent = { form, content, name: newName() };
  const field = document.createElement("input");
  Object.assign(field, { type: "hidden", name: FIELD, value: sent.name });
  form.append(field);
});

// The second click of a double one may meet the next page, where another button stands in that place.
let lastPressed = null;
addEventListener(
  "click",
  (event) => {
    const button = event.target.closest("button");
    if (event.detail > 1 && button !== lastPressed) event.preventDefault();
    else lastPressed = button;
  },
  true,
);

// Whoever comes back to the page and sends the same wants it once more.
addEventListener("pageshow", () => {
  sent = {};
});
