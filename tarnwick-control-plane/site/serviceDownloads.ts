/** The local service for hosts of another kind than the computer that connects to them, which brings its own otherwise. */
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import { tmpdir, userInfo } from "node:os";
import path from "node:path";
import { canPackFor, PACKAGE_PLATFORM, packageName, ServicePackage } from "../../system/servicePackage.ts";
import type { App } from "../group.ts";
import type { Settings } from "../settings.ts";
import { failure } from "../shared/errors.ts";
import { fileReply } from "../shared/fileReply.ts";

export function mountServiceDownloads(app: App, { dataFolder }: Settings, version: string): void {
  const folder = path.join(
    dataFolder ?? path.join(tmpdir(), `tarnwick-${userInfo().uid}`),
    "downloads/orchestrator",
  );
  const service = new ServicePackage(folder);

  app.get("/downloads/orchestrator/:file{\\w[\\w.-]*}", async (c) => {
    const file = c.req.param("file");
    if (!file.startsWith(`${packageName(PACKAGE_PLATFORM)}.`) || !canPackFor(PACKAGE_PLATFORM))
      throw failure(
        404,
        `There is no build of the service for this kind of computer, only for ${PACKAGE_PLATFORM}.`,
      );
    if (file.endsWith(".tgz")) {
      const { size } = await stat(service.archive);
      return fileReply(c.req, size, (piece) => createReadStream(service.archive, piece));
    }
    const sha256 = await service.digest();
    return c.json({ version: `${version}-${sha256.slice(0, 12)}`, sha256 });
  });
}
