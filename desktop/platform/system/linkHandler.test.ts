/*
 * Checks that registering offers the application for texts without making it their default.
 * Temporary XDG folders hold another program's entry, and the environment points to them, so the
 * user's own settings stay untouched. After registering, the installed `xdg-mime` is asked who
 * opens texts and links. The test is skipped where that program is missing or the system isn't
 * Linux.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { registerLinkHandler } from "./linkHandler.ts";
import { isInstalled, run } from "./run.ts";

/** Lists who can open texts, as the real one does, which few servers have. */
const UPDATE = `#!/bin/sh
cd "$1" && { echo "[MIME Cache]"; echo "text/plain=$(grep -l text/plain *.desktop | tr '\\n' ';')"; } > mimeinfo.cache
`;

test.runIf(process.platform === "linux" && isInstalled("xdg-mime"))(
  "file managers offer the application for texts, which open where they did before",
  async () => {
    const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-links-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    onTestFinished(() => void vi.unstubAllEnvs());
    const place = (name: string) => path.join(folder, name);
    const [own, system] = [place("own/applications"), place("system/applications")];
    for (const made of [own, system, place("config"), place("bin")]) mkdirSync(made, { recursive: true });
    const update = place("bin/update-desktop-database");
    writeFileSync(update, UPDATE);
    chmodSync(update, 0o755);
    writeFileSync(path.join(system, "pad.desktop"), "[Desktop Entry]\nExec=true %F\nMimeType=text/plain;\n");
    // The folder goes first, so that the script above is taken even where a real
    // `update-desktop-database` is installed.
    vi.stubEnv("PATH", `${place("bin")}:${process.env.PATH}`);
    vi.stubEnv("XDG_DATA_HOME", place("own"));
    vi.stubEnv("XDG_DATA_DIRS", place("system"));
    vi.stubEnv("XDG_CONFIG_HOME", place("config"));
    vi.stubEnv("XDG_CURRENT_DESKTOP", "");
    // Must run before registering: `pad.desktop` has to be listed for texts when the handler asks
    // for their current opener.
    await run(update, [system]);

    await registerLinkHandler({ scheme: "tarnwick", name: "Tarnwick", icon: "", command: ["/bin/true"] });
    const opens = async (type: string) => (await run("xdg-mime", ["query", "default", type])).stdout.trim();
    expect(await opens("text/plain")).toBe("pad.desktop");
    expect(await opens("x-scheme-handler/tarnwick")).toBe("tarnwick.desktop");
    // The script writes this list at the end of registering, so it also proves that the handler
    // ran it on its own folder.
    expect((await run("grep", ["text/plain", path.join(own, "mimeinfo.cache")])).stdout).toContain(
      "tarnwick",
    );
  },
);
