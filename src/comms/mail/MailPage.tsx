/*
 * Decides what the mail screen shows: a hint where mail isn't available, the connect form once the
 * account list has loaded empty, and otherwise the mailboxes. The account query lives here, and
 * its refetch is handed down so that a changed account list leads back through the same choice.
 */
import { useQuery } from "@tanstack/react-query";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { SuiteHeader } from "../../app/suite/SuiteHeader.tsx";
import type { MailAccount } from "../../lib/bridgeTypes.ts";
import { ConnectMailboxForm } from "./accounts/ConnectMailboxForm.tsx";
import { isMailAvailable, listMailAccounts } from "./backend.ts";
import { ASK_SHELL } from "./list/useMailLists.ts";
import { Mailboxes } from "./Mailboxes.tsx";
import "./mailPage.css";

/**
 * One shared array keeps the accounts prop identical between renders while there is no data; a
 * fresh literal would rerun the memo in Mailboxes each time.
 */
const NO_ACCOUNTS: readonly MailAccount[] = [];

export function MailPage() {
  if (isMailAvailable()) return <Mail />;
  return (
    <EmptyState icon="mail" title="Mail">
      Mail works in the Tarnwick desktop app, where your mailboxes are read from your own computer.
    </EmptyState>
  );
}

function Mail() {
  const { data, error, refetch } = useQuery({
    ...ASK_SHELL,
    queryKey: ["mail-accounts"],
    queryFn: listMailAccounts,
  });
  const reload = () => void refetch();
  // Undefined data, while loading or after a failure, doesn't match and goes on to Mailboxes
  // together with the error.
  if (data?.length === 0) {
    return (
      <div className="mail-start suite-frame">
        <SuiteHeader
          title="Mail"
          summary="Your inboxes next to your work: reply with AI drafts, and send an email on to Spaces, the CRM or an issue in one click."
        />
        <ConnectMailboxForm onDone={reload} />
      </div>
    );
  }
  return <Mailboxes accounts={data ?? NO_ACCOUNTS} accountsError={error} onAccountsChanged={reload} />;
}
