/** The lists of one box, one for each account, read again every two minutes. */
import { type QueryClient, type UseQueryResult, useQueries, useQueryClient } from "@tanstack/react-query";
import { useEffect } from "react";
import type { MailAccount, MailListing, MailMessageRef, MailSummary } from "../../../lib/bridgeTypes.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import { listMailMessages, type MailBox, type MailFlags, mailMessageKey } from "../backend.ts";
import { sortByDateDesc } from "../texts.ts";

const MAIL_POLL_MS = 120_000;
/** The shell is always within reach, whatever the browser thinks of the network. */
export const ASK_SHELL = { networkMode: "always", retry: false } as const;

const listKey = (account: string, box?: string) => ["mail-list", account, ...(box ? [box] : [])];

export function useMailLists(accounts: readonly MailAccount[], box: MailBox, query: string) {
  const { failures, ...lists } = useQueries({
    queries: accounts.map(({ id }) => ({
      ...ASK_SHELL,
      queryKey: [...listKey(id, box), query],
      queryFn: () => listMailMessages(id, box, query),
    })),
    combine: joinLists,
  });
  usePolling(accounts, box, query);
  const errors = accounts.flatMap(({ email }, index) => {
    const failure = failures[index];
    return failure ? [`${email}: ${messageOf(failure)}`] : [];
  });
  return { ...lists, errors };
}

/** A query's own timer starts anew whenever its data change, as with each message that is opened. */
function usePolling(accounts: readonly MailAccount[], box: MailBox, query: string): void {
  const client = useQueryClient();
  useEffect(() => {
    const timer = setInterval(() => {
      for (const { id } of accounts)
        void client.refetchQueries({ queryKey: [...listKey(id, box), query] }, { cancelRefetch: false });
    }, MAIL_POLL_MS);
    return () => clearInterval(timer);
  }, [client, accounts, box, query]);
}

function joinLists(lists: UseQueryResult<MailListing>[]) {
  return {
    messages: sortByDateDesc(lists.flatMap(({ data }) => data?.messages ?? [])),
    unseenBeside: lists.reduce((sum, { data }) => sum + (data?.unseenBeside ?? 0), 0),
    failures: lists.map(({ error }) => error),
    isLoading: lists.some(({ isFetching }) => isFetching),
    /** An account hasn't answered yet. */
    isIncomplete: lists.some(({ isPending }) => isPending),
    refetch: () => Promise.all(lists.map((list) => list.refetch())),
  };
}

export const refreshBox = (client: QueryClient, account: string, box: string): Promise<void> =>
  client.invalidateQueries({ queryKey: listKey(account, box) });

/** The account's server answers again: what its lists say of a failure is past. */
export const refreshFailed = (client: QueryClient, account: string): void =>
  void client.refetchQueries({
    queryKey: listKey(account),
    type: "active",
    predicate: ({ state }) => state.status === "error",
  });

type Change = (list: MailSummary[], key: string) => MailSummary[];

function changeLists(client: QueryClient, ref: MailMessageRef, change: Change): void {
  const queryKey = listKey(ref.account, ref.box);
  client.setQueriesData<MailListing>(
    { queryKey },
    (list) => list && { ...list, messages: change(list.messages, mailMessageKey(ref)) },
  );
  // An answer that is under way doesn't know of the change.
  if (client.isFetching({ queryKey })) void client.invalidateQueries({ queryKey });
}

export const showFlags = (client: QueryClient, ref: MailMessageRef, change: MailFlags): void =>
  changeLists(client, ref, (list, key) =>
    list.map((message) => (mailMessageKey(message) === key ? { ...message, ...change } : message)),
  );

export function takeFromLists(client: QueryClient, ref: MailMessageRef): void {
  changeLists(client, ref, (list, key) => list.filter((message) => mailMessageKey(message) !== key));
  // The emptied list held only the newest mails of the box: older ones may be left.
  const lists = client.getQueriesData<MailListing>({ queryKey: listKey(ref.account, ref.box) });
  if (lists.some(([, list]) => list?.messages.length === 0)) void refreshBox(client, ref.account, ref.box);
}
