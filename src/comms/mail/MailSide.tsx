/*
 * Draws the side column of the mail screen: the compose button, the folders and the connected
 * accounts. It holds no state of its own; the open folder and the unread count come in as props,
 * and each click goes back to the parent through a callback, with the folder id or the whole
 * account where one is needed.
 */
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { Icon, type IconName } from "../../app/icons/Icon.tsx";
import type { MailAccount } from "../../lib/bridgeTypes.ts";
import type { MailBox } from "./backend.ts";

/**
 * The array order is the order on screen. The ids are compared with the open box to mark the
 * current folder, and are what onShowBox receives.
 */
const MAIL_BOXES: readonly { id: MailBox; label: string; icon: IconName }[] = [
  { id: "inbox", label: "Inbox", icon: "mail" },
  { id: "archive", label: "Archive", icon: "archive" },
  { id: "sent", label: "Sent", icon: "arrow-up" },
];

interface MailSideProps {
  accounts: readonly MailAccount[];
  box: MailBox;
  /** Unseen messages of the inbox, while that is shown. */
  unseen: number;
  onCompose(): void;
  onShowBox(box: MailBox): void;
  /**
   * Compose is disabled while there are no accounts, but adding one stays possible.
   */
  onAddAccount(): void;
  onRenewPassword(account: MailAccount): void;
  /**
   * Called straight from the click, without a question; confirming is left to the parent.
   */
  onDisconnect(account: MailAccount): void;
}

/**
 * The callbacks are gathered in actions. The unread badge needs three things at once: the Inbox
 * row, the inbox as open box, and a count above zero. With 3 unseen it reads 3 there, and it
 * disappears when Sent is opened.
 */
export function MailSide({ accounts, box, unseen, ...actions }: MailSideProps) {
  return (
    <div className="mail-side">
      <div className="mail-places">
        <Button
          variant="primary"
          icon="pencil"
          data-tip="Compose (c)"
          disabled={accounts.length === 0}
          onClick={actions.onCompose}
        >
          Compose
        </Button>
        <nav aria-label="Folders">
          {MAIL_BOXES.map(({ id, label, icon }) => (
            <button
              key={id}
              type="button"
              className="mail-box"
              aria-current={id === box ? "page" : undefined}
              onClick={() => actions.onShowBox(id)}
            >
              <Icon name={icon} size={14} />
              <span>{label}</span>
              {id === "inbox" && box === "inbox" && unseen > 0 && (
                <small role="img" aria-label={`${unseen} unread`}>
                  {unseen}
                </small>
              )}
            </button>
          ))}
        </nav>
      </div>
      <section className="mail-accounts" aria-label="Accounts">
        <h3>Accounts</h3>
        {accounts.map((account) => (
          <div key={account.id} className="mail-account">
            <span data-tip={account.email}>{account.email}</span>
            <IconButton
              icon="lock"
              size={12}
              label={`New password for ${account.email}`}
              onClick={() => actions.onRenewPassword(account)}
            />
            <IconButton
              icon="x"
              size={12}
              label={`Disconnect ${account.email}`}
              onClick={() => actions.onDisconnect(account)}
            />
          </div>
        ))}
        <Button variant="quiet" icon="plus" onClick={actions.onAddAccount}>
          Add an account
        </Button>
      </section>
    </div>
  );
}
