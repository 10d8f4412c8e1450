import { Button, type ButtonProps } from "../../../app/controls/Button.tsx";

/** Leads from one record back to the list. */
export const BackButton = (props: ButtonProps) => <Button variant="quiet" icon="arrow-left" {...props} />;
