/*
 * Builds the git commands for cloning a repository, and for a first push while it is empty. The
 * addresses need the tenant id and SSH port from the user's profile, so nothing is drawn until
 * that query has answered. Each command is shown next to a button that copies exactly the same
 * text.
 */
import { CopyButton } from "../../../app/controls/CopyButton.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { CoreRepository } from "../../../lib/hostedGit/records.ts";
import { controlPlaneToken } from "../../../services/account.ts";
import { coreHttpsCloneUrl, coreSshCloneUrl, getCoreProfile } from "../../../services/hostedGit/client.ts";

/** How git on the user's computer reaches the repository. */
export function CoreCloneCommands({ repository }: { repository: CoreRepository }) {
  const { slug, empty, default_branch } = repository;
  // Without an answer there is nothing to show, and everything else works.
  const { data: profile } = useCloudQuery(["core-profile"], getCoreProfile);
  if (!profile) return null;
  const https = coreHttpsCloneUrl(profile.tenant_id, slug);
  // Empty when the profile has no SSH port; the SSH command and the hint about keys are then left
  // out.
  const ssh = coreSshCloneUrl(profile.tenant_id, slug, profile.git_ssh_port);
  // Without a token only its copy button is missing; the commands don't contain it.
  const token = controlPlaneToken();
  return (
    <section className="core-clone" aria-label="Clone">
      <CoreCopyField label="HTTPS" value={`git clone ${https}`} />
      {ssh && <CoreCopyField label="SSH" value={`git clone ${ssh}`} />}
      <p className="suite-hint">
        Source Control signs in over HTTPS by itself, and so does an agent’s plain “git fetch”, “pull” or
        “push”. In a terminal, git asks for a username, which can be any word, and for a password, which is
        your API token.{ssh && " Over SSH, register a key first."}{" "}
        {token && <CopyButton className="core-link" label="Copy API token" text={token} />}
      </p>
      {empty && (
        <>
          <p>This repository is empty. Push an existing project to it:</p>
          <CoreCopyField
            label="Push"
            value={`git remote add origin ${https} && git push -u origin ${default_branch}`}
          />
        </>
      )}
    </section>
  );
}

/**
 * One value feeds both the text and the button, so the two can't differ.
 */
const CoreCopyField = ({ label, value }: { label: string; value: string }) => (
  <div className="core-copy">
    <span>{label}</span>
    <code className="selectable">{value}</code>
    <CopyButton withIcon className="btn is-secondary" text={value} />
  </div>
);
