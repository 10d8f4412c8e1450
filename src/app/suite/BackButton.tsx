import { Button } from "../controls/Button.tsx";
import "./suite.css";

/** Leads from a page back to the list that it was opened from. */
export const BackButton = ({ to, onClick }: { to: string; onClick(): void }) => (
  <Button variant="quiet" icon="arrow-left" className="suite-back" onClick={onClick}>
    {to}
  </Button>
);
