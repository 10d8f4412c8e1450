/** The user's own mailboxes, read and answered from this computer. */
export { MailPage } from "./MailPage.tsx";
