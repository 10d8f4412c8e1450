/*
 * Greets the user while no chat is chosen, with a choice of model and a few example prompts. The
 * model comes from the app-wide selection and is written back there, so nothing is kept here. A
 * starter isn't sent: it is put into the draft that the composer below is showing, where the user
 * can finish it.
 */
import { ModelPicker } from "../../../app/controls/ModelPicker.tsx";
import { useStored } from "../../../app/useStored.ts";
import { setDraft } from "../../../services/drafts.ts";
import {
  getSelectedModelId,
  onSelectedModelChanged,
  setSelectedModel,
} from "../../../services/models/index.ts";
import { chatDraft } from "../state/chatStore.ts";
import { useChat } from "../state/useChat.ts";
import "./chatStart.css";

/**
 * Titles serve as React keys and must differ. Prompts that end in a colon and a space wait for the
 * user's own text to follow.
 */
const CHAT_STARTERS = [
  {
    title: "Answer a customer",
    prompt: "Draft a calm, helpful reply to this customer complaint: ",
  },
  { title: "Plan a launch", prompt: "Make a two-week launch plan for a new product, with owners and dates." },
  {
    title: "Review a contract",
    prompt: "Point out the risky clauses in this contract and suggest edits: ",
  },
  { title: "Write a job post", prompt: "Write a job post for a role we are hiring for: " },
];

/** What stands there while no chat is chosen. */
export function ChatStart() {
  // Subscribes to the selection, so a change made elsewhere shows here too.
  const model = useStored(onSelectedModelChanged, getSelectedModelId);
  const libraryError = useChat((state) => state.libraryError);
  return (
    <div className="chat-start">
      <h1>What can I help with?</h1>
      <p>
        Any model, in the cloud or on this computer. Compare models side by side, bring in a crew of personas,
        branch any message, and ground answers in your own documents.
      </p>
      <ModelPicker className="is-framed" value={model} onChange={setSelectedModel} />
      <div className="chat-starters">
        {CHAT_STARTERS.map(({ title, prompt }) => (
          <button
            key={title}
            type="button"
            className="chat-starter"
            onClick={() => {
              // The same name that the page gives the composer while there is no chat, so the
              // prompt appears in its field and replaces what was there.
              setDraft(chatDraft(), prompt);
              // The composer is a sibling without a shared ref, hence the search by class.
              // Renaming that class would silently end the focusing.
              document.querySelector<HTMLElement>(".chat-input")?.focus();
            }}
          >
            <strong>{title}</strong>
            <span>{prompt}</span>
          </button>
        ))}
      </div>
      {libraryError && <p className="chat-start-error">Library unavailable: {libraryError}</p>}
    </div>
  );
}
