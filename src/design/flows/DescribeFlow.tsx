/*
 * Offers a form whose text is handed to `onBuild`, and empties it once that answers true. The text
 * is held by `useDraft`, and `useAction` supplies the busy state of the button.
 */
import { Button } from "../../app/controls/Button.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { useAction } from "../../app/useAction.ts";
import { useDraft } from "../../app/useDraft.ts";

/**
 * Counted after trimming: "  cat  " has 3 characters and can't be built, "a cat" has 5 and can.
 */
const LEAST = 5;

/** A sentence from which the studio drafts a flow. Answers whether that worked; else the text stays. */
export function DescribeFlow({ onBuild }: { onBuild(description: string): Promise<boolean> }) {
  const [text, setText, sendOnce] = useDraft("description of a flow", "");
  const { busy, run } = useAction();
  const description = text.trim();
  const canBuild = description.length >= LEAST;
  const build = async () => {
    if (await onBuild(description)) setText("");
  };
  return (
    <form
      className="suite-add flow-describe"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        if (canBuild) void run(() => sendOnce(build));
      }}
    >
      <TextField
        icon="wand"
        aria-label="Describe a workflow"
        placeholder="Describe a workflow — e.g. take a product photo, put it in a kitchen scene, upscale it and make a 6-second video"
        maxLength={2000}
        spellCheck
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <Button type="submit" busy={busy} disabled={!canBuild}>
        {busy ? "Building…" : "Build it"}
      </Button>
    </form>
  );
}
