import { Button } from "../../app/controls/Button.tsx";
import { useStored } from "../../app/useStored.ts";
import { agreeToHosts, isKeptHere, letOut, onAgentPagesChange } from "../../services/browser/index.ts";
import { isDesktopApp } from "../../services/desktopBridge.ts";

interface Props {
  url: string;
  /** That the page has asked for in vain. */
  hosts: readonly string[];
  /** The page may do more now, once it is loaded anew. */
  onChanged(): void;
}

/** Says what a page may reach that an agent has opened, and lets the user decide. */
export function KeptHereBar({ url, hosts, onChanged }: Props) {
  const isKept = useStored(onAgentPagesChange, () => isKeptHere(url));
  // It may have been about to go elsewhere.
  if ((!isKept && hosts.length === 0) || !isDesktopApp()) return null;
  const thenLoad = (change: () => void) => () => {
    change();
    onChanged();
  };
  return (
    <div className="browser-kept" role="status">
      <span>
        {hosts.length > 0
          ? `An agent opened this page. It wants to reach ${hosts.join(", ")}.`
          : "An agent opened this page: it reaches only this computer and the hosts that you have allowed."}
      </span>
      {hosts.length > 0 && <Button onClick={thenLoad(() => agreeToHosts(hosts))}>Allow</Button>}
      {isKept && (
        <Button
          variant="quiet"
          data-tip="It then reaches every host, opens windows and downloads files"
          onClick={thenLoad(() => letOut(url))}
        >
          No limits
        </Button>
      )}
    </div>
  );
}
