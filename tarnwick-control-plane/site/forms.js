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

// A double click is one press: its second click may meet the next page, where another button stands in that place.
addEventListener("click", (event) => {
  if (event.detail > 1 && event.target.closest("button")) event.preventDefault();
});

// Whoever comes back to the page and sends the same wants it once more.
addEventListener("pageshow", () => {
  sent = {};
});
