/*
 * Draws the chat screen from the shared chat store: the list of chats, then the selected chat's
 * toolbar and panes or the start view, the composer beneath, and the library drawer when one is
 * open. The page keeps no state of its own, so a change in the store is what moves it. React keys
 * tie the panes, the composer and the drawer to the chat, draft and tab they show, and a new key
 * mounts them afresh.
 */
import { useEffect } from "react";
import { ChatComposer } from "./composer/ChatComposer.tsx";
import { ChatStart } from "./composer/ChatStart.tsx";
import { ChatLibraryDrawer } from "./library/ChatLibraryDrawer.tsx";
import { ChatList } from "./list/ChatList.tsx";
import { ChatPaneColumn } from "./pane/ChatPaneColumn.tsx";
import { CombinedAnswerArea } from "./pane/CombinedAnswerArea.tsx";
import { chatDraft, selectedChat } from "./state/chatStore.ts";
import { findLocalServers, loadLibrary, useChat } from "./state/useChat.ts";
import { ChatToolbar } from "./toolbar/ChatToolbar.tsx";
import { crewOf } from "./turns/answers.ts";
import "./chatPage.css";

/** Conversations with any model: side by side, in branches, as personas and with the user's own documents. */
export function ChatPage() {
  const chat = useChat(selectedChat);
  const notice = useChat((state) => state.notice);
  const drawer = useChat((state) => state.drawer);
  const items = useChat((state) => state.items);
  // Worked out from the library's items as well as the chat, so it can change once the library has
  // loaded.
  const hasCrew = chat !== undefined && crewOf({ items }, chat).length > 0;
  // Called without an id while no chat is chosen, so the composer has a named draft even then.
  const draft = chatDraft(chat?.id);
  // On mount only, and not awaited: the page shows at once and follows the store as results come
  // in.
  useEffect(() => {
    void loadLibrary();
    void findLocalServers();
  }, []);
  return (
    <div className={`chat ${drawer ? "has-drawer" : ""}`}>
      <ChatList />
      <section className="chat-main" aria-label="Chat">
        {chat && <ChatToolbar chat={chat} />}
        <p role="status" className="chat-notice">
          {notice}
        </p>
        {chat ? (
          <div key={chat.id} className={`chat-panes has-${chat.panes.length}`}>
            {chat.panes.map((pane) => (
              <ChatPaneColumn
                key={pane.id}
                chatId={chat.id}
                pane={pane}
                isOnly={chat.panes.length === 1}
                hasCrew={hasCrew}
              />
            ))}
          </div>
        ) : (
          <ChatStart />
        )}
        {chat && chat.panes.length > 1 && <CombinedAnswerArea chat={chat} />}
        <ChatComposer key={draft} draft={draft} paneCount={chat?.panes.length ?? 1} hasCrew={hasCrew} />
      </section>
      {drawer && <ChatLibraryDrawer key={drawer} startTab={drawer} chat={chat} />}
    </div>
  );
}
