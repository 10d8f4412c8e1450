/*
 * Offers ways to hand an open mail on: into a Spaces channel, to the CRM, or as a task. The texts
 * come from forwardTexts.ts, and outcomes, good or bad, travel up through onNote as plain strings.
 * One state says which panel is in view and another which panels are mounted, so a panel can be
 * hidden without losing its input. A successful send goes through finish, which closes the panel
 * and unmounts it, while a failure leaves it as it was.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { Dropdown } from "../../../app/controls/Dropdown.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { MailMessage } from "../../../lib/bridgeTypes.ts";
import { messageOf } from "../../../lib/messageOf.ts";
import type { Target } from "../../../lib/target.ts";
import { captureSalesEmail } from "../../../services/controlPlane/manage.ts";
import { isModuleVisible } from "../../../services/modules/index.ts";
import { ItIssueForm } from "../../ItIssueForm.tsx";
import { listSpacesChannels, postChannelMessage } from "../../spaces/client.ts";
import { capturedEmail, captureNote, issueOf, sharedText } from "./forwardTexts.ts";
import "./forwardActions.css";

interface MailForwardActionsProps {
  message: MailMessage;
  /** The user's own in the mail's account. */
  address: string;
  /**
   * Takes successes and failure reasons alike. Only a finished panel can pass a target along; the
   * CRM button gives just the text.
   */
  onNote(text: string, target?: Target): void;
}

type Panel = "spaces" | "task";

/** Hands a mail on to other modules, as far as they are there. */
export function MailForwardActions({ message, address, onNote }: MailForwardActionsProps) {
  const [panel, setPanel] = useState<Panel | null>(null);
  const { busy, run } = useAction();
  const hasManage = isModuleVisible("manage");
  const hasSpaces = isModuleVisible("spaces");
  // Null when the other end has no address, for example a sent mail without receivers. The CRM
  // button is disabled then.
  const captured = capturedEmail(message, address);
  /** Opened once, a panel keeps what was typed and chosen until it is sent on. */
  const [opened, setOpened] = useState<readonly Panel[]>([]);
  // A click on the panel in view only hides it, as it stays in opened. The Set keeps a panel from
  // being listed twice: from ["spaces"], toggling "task" gives ["spaces", "task"], and toggling it
  // again changes nothing but the view.
  const toggle = (next: Panel) => {
    setPanel(panel === next ? null : next);
    setOpened([...new Set([...opened, next])]);
  };
  // Taking the panel in view out of opened unmounts it, so that it begins afresh next time. The
  // other panel keeps what was typed there.
  const finish = (note: string, target?: Target) => {
    onNote(note, target);
    setPanel(null);
    setOpened(opened.filter((other) => other !== panel));
  };
  // Catches the failure itself, so that its reason reaches the user as a note instead of rejecting
  // inside run.
  const capture = async () => {
    if (!captured) return;
    try {
      onNote(captureNote(await captureSalesEmail(captured)));
    } catch (error) {
      onNote(messageOf(error));
    }
  };
  // Has to stay below the hooks above: React needs them called in the same order on each render.
  if (!hasManage && !hasSpaces) return null;
  return (
    <section className="mail-forward" aria-label="Hand on">
      <div className="mail-buttons">
        {hasSpaces && (
          <Button variant="quiet" aria-expanded={panel === "spaces"} onClick={() => toggle("spaces")}>
            Share to Spaces
          </Button>
        )}
        {hasManage && (
          <>
            <Button
              variant="quiet"
              data-tip="Find or create the company and contact, and log this email on them"
              disabled={!captured}
              busy={busy}
              onClick={() => void run(capture)}
            >
              Add to CRM
            </Button>
            <Button variant="quiet" aria-expanded={panel === "task"} onClick={() => toggle("task")}>
              Create task
            </Button>
          </>
        )}
      </div>
      {opened.includes("spaces") && (
        <div hidden={panel !== "spaces"}>
          <SharePanel message={message} onShared={finish} onFailure={onNote} />
        </div>
      )}
      {opened.includes("task") && (
        <div hidden={panel !== "task"}>
          <ItIssueForm issue={issueOf(message)} createLabel="Create" onCreated={finish} onFailure={onNote} />
        </div>
      )}
    </section>
  );
}

interface SharePanelProps {
  message: MailMessage;
  onShared(note: string): void;
  onFailure(reason: string): void;
}

/**
 * Loads the channels, lets the user pick one and posts the mail's excerpt with the note. The
 * parent keeps it mounted while hidden, so the chosen channel survives a closed panel.
 */
function SharePanel({ message, onShared, onFailure }: SharePanelProps) {
  // Channels the user has not joined are dropped here, so neither the default nor the options can
  // name one.
  const { data: channels, error } = useCloudQuery(["spaces-channels"], async () =>
    (await listSpacesChannels()).filter(({ member }) => member),
  );
  const [chosen, setChosen] = useState("");
  // The key holds the message id, which keeps the notes to different mails apart.
  const [note, setNote, sendOnce] = useDraft(`note to mail ${message.messageId}`, "");
  const { busy, run } = useAction();
  // Until something is chosen, the first channel counts. It is undefined while the list loads and
  // when the user has joined none.
  const channel = chosen || channels?.[0]?.id;

  const share = async () => {
    if (!channel) return;
    try {
      // The note is cleared only after the post has gone through; when it fails, the text is still
      // there for another try.
      await sendOnce(() => postChannelMessage(channel, sharedText(message, note)));
      setNote("");
      onShared("Shared to Spaces.");
    } catch (reason) {
      onFailure(messageOf(reason));
    }
  };
  if (error) return <p className="mail-error">{error}</p>;
  if (!channels) return null;
  // The list has loaded by this point, so a missing channel can only mean that there is none to
  // post to.
  if (!channel) return <p className="mail-hint">Join a channel in Spaces first.</p>;
  // A channel called general reads "#general", while a direct message shows its bare name.
  const options = channels.map(({ id, kind, name }) => ({
    value: id,
    label: kind === "dm" ? name : `#${name}`,
  }));
  return (
    <form
      className="mail-share"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void run(share);
      }}
    >
      <Dropdown
        className="is-framed"
        label="Channel"
        value={channel}
        groups={[{ options }]}
        onChange={setChosen}
      />
      <TextField
        aria-label="Add a note (optional)"
        placeholder="Add a note (optional)"
        value={note}
        onChange={({ target }) => setNote(target.value)}
      />
      <Button type="submit" variant="primary" busy={busy}>
        Share
      </Button>
      <p className="mail-hint">
        Posts the subject, sender and the first part of the email for everyone in the channel.
      </p>
    </form>
  );
}
