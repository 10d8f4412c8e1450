/*
 * Shows the booking links with a form for new ones and, below an opened link, its bookings. A
 * single query supplies the list, and its `act` is handed to the form and to each row, so
 * creating, pausing or deleting a link loads this same list again. Errors aren't drawn here but
 * passed up through `onError`.
 */
import { useEffect, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { CopyButton } from "../../../app/controls/CopyButton.tsx";
import { confirmAction } from "../../../app/notices/notices.ts";
import { type CloudQuery, useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { type BookingPage, deleteBookingPage, listBookingPages, updateBookingPage } from "../client.ts";
import { BookingLinkForm } from "./BookingLinkForm.tsx";
import { BookingList } from "./BookingList.tsx";
import "./bookingLinks.css";

interface BookingLinksProps {
  /**
   * Gets null when there is no error, so the owner can take an earlier message away.
   */
  onError(message: string | null): void;
}

export function BookingLinks({ onError }: BookingLinksProps) {
  const links = useCloudQuery(["booking-links"], listBookingPages);
  // Kept as a draft, like the fields of the form, whereas the opened link below is plain state and
  // is forgotten on unmount.
  const [isCreating, setCreating] = useDraft("new booking link is open", false);
  /** The link whose bookings are shown. */
  const [opened, setOpened] = useState<string | null>(null);
  // Runs again whenever `onError` changes identity, so the parent should pass a stable function.
  useEffect(() => onError(links.error), [links.error, onError]);
  return (
    <section className="calendar-panel booking-links" aria-label="Booking links">
      <header>
        <div>
          <h4>Booking links</h4>
          <p>Anyone with the link can book open time on your calendar.</p>
        </div>
        {!isCreating && (
          <Button icon="plus" onClick={() => setCreating(true)}>
            New link
          </Button>
        )}
      </header>
      {isCreating && <BookingLinkForm act={links.act} onClose={() => setCreating(false)} />}
      {links.data?.length === 0 && !isCreating && <p>No booking links yet.</p>}
      <ul>
        {links.data?.map((page) => (
          <li key={page.id}>
            <BookingLink
              page={page}
              act={links.act}
              isOpen={page.id === opened}
              onToggle={() => setOpened(page.id === opened ? null : page.id)}
            />
            {page.id === opened && <BookingList pageId={page.id} onError={onError} />}
          </li>
        ))}
      </ul>
      {links.data?.some(({ url }) => isOnThisComputer(url)) && (
        <p>
          These addresses open on this computer only. Your control plane's documentation says how others reach
          it.
        </p>
      )}
    </section>
  );
}

const isOnThisComputer = (url: string) =>
  /^(localhost|127\.0\.0\.1|\[::1\])$/.test(URL.parse(url)?.hostname ?? "");

interface BookingLinkProps {
  page: BookingPage;
  act: CloudQuery<unknown>["act"];
  isOpen: boolean;
  onToggle(): void;
}

/**
 * Draws one link with its buttons. Pause and Resume are one button that sends the opposite of the
 * `active` last loaded, and its label follows once the list has come back.
 */
function BookingLink({ page, act, isOpen, onToggle }: BookingLinkProps) {
  const { id, title, active } = page;
  const remove = async () => {
    const question = `Delete “${title}”? The link stops working.`;
    // Anything but a yes leaves the link alone.
    if (await confirmAction({ title: question, confirmLabel: "Delete", danger: true })) {
      await act(() => deleteBookingPage(id));
    }
  };
  return (
    <div className="booking-link">
      <div className="selectable">
        <strong>{title}</strong>{" "}
        <small>
          {page.duration_min} min{!active && " · paused"}
        </small>
        <code>{page.url}</code>
      </div>
      <CopyButton className="btn is-secondary" label="Copy link" text={page.url} />
      <Button variant="quiet" aria-expanded={isOpen} onClick={onToggle}>
        Bookings
      </Button>
      <Button variant="quiet" onClick={() => void act(() => updateBookingPage(id, { active: !active }))}>
        {active ? "Pause" : "Resume"}
      </Button>
      <Button variant="quiet" onClick={() => void remove()}>
        Delete
      </Button>
    </div>
  );
}
