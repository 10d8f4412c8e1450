import { Button } from "../../app/controls/Button.tsx";

/** Leads to the list that a page was opened from. */
export const BackButton = ({ to, onClick }: { to: string; onClick(): void }) => (
  <Button variant="quiet" icon="arrow-left" className="core-back" onClick={onClick}>
    {to}
  </Button>
);
