/*
 * Runs the backup script as a process of its own beside a server that still works, then unpacks
 * the archive and starts a second server on it. The data folder is first filled with a repository,
 * a stored file, telemetry and a leftover lock, so that the checks cover both what must be kept
 * and what must be missing.
 */
import { spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openReader } from "./shared/database.ts";
import { commitFiles } from "./testing/commitFiles.ts";
import { startTestControlPlane } from "./testing/testControlPlane.ts";

test("a backup that is made while the server runs has everything but telemetry", async () => {
  const top = mkdtempSync(path.join(tmpdir(), "tarnwick-backup-"));
  onTestFinished(() => rmSync(top, { recursive: true, force: true }));
  const data = path.join(top, "data");
  const first = await startTestControlPlane({}, { dataFolder: data });
  onTestFinished(() => first.close());
  const ada = await first.signUp("Ada");
  const { id } = await ada.json<{ id: string }>("/v1/core/repos", { name: "kept" });
  const repository = first.services.git.folderOf(id);
  await commitFiles(repository, "main", { "a.txt": "kept-text\n" });
  const file = { name: "a", contentType: "text/plain", module: "drive", visibility: "private" } as const;
  const stored = await first.services.files.store(ada.account, file, Buffer.from("kept"));
  // Stands for a lock that Git left behind; LEFT_OUT in backup.ts has to skip it.
  writeFileSync(path.join(repository, "refs/heads/main.lock"), "");
  await ada.json("/v1/manage/observability/overview");
  // Shows that telemetry.sqlite exists before the backup, without which its absence from the
  // archive would prove nothing.
  expect(await ada.json("/v1/manage/observability/settings")).toMatchObject({
    stored_bytes: statSync(path.join(data, "telemetry.sqlite")).size,
  });

  const target = path.join(top, "backup.tar.gz");
  const made = spawnSync(process.execPath, [path.join(import.meta.dirname, "backup.ts"), target], {
    env: { ...process.env, TARNWICK_CLOUD_DATA: data },
    encoding: "utf8",
  });
  // The script hands its stderr on to tar, so a mere warning of tar fails this too.
  expect(made).toMatchObject({ status: 0, stderr: "" });
  // The mask 0o77 leaves the permission bits of group and others, which the script's umask clears.
  // The folder with the copy must be gone as well.
  expect([statSync(target).mode & 0o77, existsSync(path.join(data, ".backup"))]).toEqual([0, false]);

  spawnSync("tar", ["-xzf", target, "-C", top]);
  const restored = path.join(top, "control-plane");
  expect(existsSync(path.join(restored, "telemetry.sqlite"))).toBe(false);
  expect(existsSync(path.join(restored, `repositories/${id}.git/refs/heads/main.lock`))).toBe(false);
  // Another process would take it for data that the first server works with.
  expect(openReader(path.join(restored, "control-plane.sqlite")).all("SELECT * FROM lease")).toEqual([]);
  const second = await startTestControlPlane({}, { dataFolder: restored });
  onTestFinished(() => second.close());
  // Ada's token comes from the first server, so an answer here also proves that her account was
  // restored.
  const ask = async (address: string) =>
    (await fetch(second.url + address, { headers: { authorization: `Bearer ${ada.apiToken}` } })).text();
  expect(await ask(`/v1/core/repos/${id}/blob?path=a.txt`)).toContain("kept-text");
  const { url } = JSON.parse(await ask(`/v1/files/${stored.id}/download`)) as { url: string };
  expect(await (await fetch(url)).text()).toBe("kept");
});
