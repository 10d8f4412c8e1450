/*
 * Lists the companies that match a search and opens one of them in a drawer with its contacts and
 * deals. The list and the drawer have a query each: a new company reloads the list, a new contact
 * only the opened company. Both are created through askTexts, whose `send` covers the request and
 * the reload after it.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { TextField } from "../../app/controls/TextField.tsx";
import { askTexts } from "../../app/notices/notices.ts";
import { SuiteDrawer } from "../../app/suite/SuiteDrawer.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteList } from "../../app/suite/SuiteList.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatCurrency } from "../../lib/format/money.ts";
import { createSalesAccount, createSalesContact, getSalesAccount, listSalesAccounts } from "./client.ts";
import { contactText } from "./contactText.ts";

export function AccountsView() {
  const [search, setSearch] = useState("");
  // State of this view and not a place, so the opened company is forgotten when the view goes.
  const [opened, setOpened] = useState<string | null>(null);
  // The search text is part of the key, so every edit of the field asks for a list of its own.
  const { data, error, reload } = useCloudQuery(["sales-accounts", search], () => listSalesAccounts(search), {
    keepsAnswer: true,
  });
  // The reload is part of what `send` returns, so the new company is read into the list before
  // that promise settles. A failed request rejects and reloads nothing.
  const create = () =>
    askTexts(
      "New account",
      [{ label: "Company name" }, { label: "Website domain (optional)", isOptional: true }],
      {
        of: "new company",
        send: ([name = "", domain = ""]) => createSalesAccount({ name, domain }).then(reload),
      },
    );
  // Kept apart because both the empty page and the bar above the list show it.
  const newAccount = (
    <Button variant="primary" icon="plus" onClick={() => void create()}>
      Account
    </Button>
  );
  // Only an answered, empty list without a search counts as having no companies. With a search
  // text the normal page must stay, or the field would vanish and the user couldn't clear it.
  // While the answer is awaited `data` is undefined, which leads to the normal page as well.
  if (data?.length === 0 && !search)
    return (
      <>
        <SuiteError text={error} />
        <EmptyState icon="handshake" title="No companies yet">
          <p>Add one here, or log a mail in the CRM from the Mail page: its company is found or made.</p>
          {newAccount}
        </EmptyState>
      </>
    );
  // The list says that no accounts match only when there is an answer; before that its empty text
  // stays blank. The drawer is keyed by id, so choosing another company starts a fresh one.
  return (
    <>
      <div className="suite-bar">
        <TextField
          icon="search"
          type="search"
          aria-label="Search accounts"
          placeholder="Search accounts"
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
        {newAccount}
      </div>
      <SuiteError text={error} />
      <div className="suite-split">
        <SuiteList
          entries={data?.map(({ id, name, domain }) => ({ id, name, note: domain })) ?? []}
          selected={opened}
          onOpen={setOpened}
          emptyText={data ? "No accounts match." : ""}
        />
        {opened && <AccountDrawer key={opened} id={opened} onClose={() => setOpened(null)} />}
      </div>
    </>
  );
}

/**
 * Takes only the id and reads the company itself, since the entries of the list carry no contacts
 * or deals. Until the answer is there, the title is blank and the label a general word.
 */
function AccountDrawer({ id, onClose }: { id: string; onClose(): void }) {
  const { data, error, reload } = useCloudQuery(["sales-account", id], () => getSalesAccount(id));
  // Reloads just this company: the list beside it shows names and domains, which a contact doesn't
  // change.
  const addContact = () =>
    askTexts("New contact", [{ label: "Contact name" }, { label: "Email (optional)", isOptional: true }], {
      of: `new contact at ${id}`,
      // `account_id` is what ties the contact to the opened company; the user isn't asked for it.
      send: ([name = "", email = ""]) => createSalesContact({ name, email, account_id: id }).then(reload),
    });
  return (
    <SuiteDrawer title={data?.name ?? ""} label={data?.name ?? "Company"} onClose={onClose}>
      {!data && !error && <p className="suite-hint">Loading…</p>}
      <SuiteError text={error} />
      {data && (
        <>
          <section>
            <h4>Contacts</h4>
            {data.contacts.map((contact) => (
              <p key={contact.id} className="selectable">
                {contactText(contact)}
              </p>
            ))}
            <Button icon="plus" onClick={() => void addContact()}>
              Add contact
            </Button>
          </section>
          <section>
            <h4>Deals</h4>
            {data.deals.map(({ id, title, amount, currency, stage }) => (
              <p key={id} className="selectable">
                {title} · {formatCurrency(amount, currency)} · {stage}
              </p>
            ))}
            {data.deals.length === 0 && <p className="suite-hint">None yet.</p>}
          </section>
        </>
      )}
    </SuiteDrawer>
  );
}
