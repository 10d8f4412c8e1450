import { Button } from "../../app/controls/Button.tsx";
import { useSelected } from "../../app/useSelected.ts";
import { type Commenting, openThreads } from "./commenting.ts";

/** Opens and closes the panel, with the number of open threads. */
export function CommentsButton({ comments }: { comments: Commenting }) {
  const { isShown, loaded } = useSelected(comments, (state) => state);
  const open = openThreads(loaded).length;
  return (
    <Button variant="quiet" aria-pressed={isShown} onClick={comments.toggle}>
      Comments{open > 0 && ` (${open})`}
    </Button>
  );
}
