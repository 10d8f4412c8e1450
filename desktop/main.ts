/** Entry point of the privileged shell process. */
import path from "node:path";
import { createAppSchemeHandler } from "./appScheme.ts";
import { createPlatform } from "./platform/index.ts";

const platform = createPlatform();
platform.app.setName("Tarnwick");
if (!platform.app.isPackaged && process.env.TARNWICK_USER_DATA) {
  platform.app.setUserDataFolder(process.env.TARNWICK_USER_DATA);
}
platform.app.registerSchemes([
  { scheme: "app", corsEnabled: true },
  { scheme: "artifact", corsEnabled: false },
]);
platform.app.on("all-windows-closed", () => {
  if (process.platform !== "darwin") platform.app.quit();
});
if (await platform.app.requestSingleInstance(() => {})) {
  await platform.app.whenReady();
  platform.serveScheme(
    "app",
    createAppSchemeHandler(path.resolve(import.meta.dirname, "../dist"), (html) => html),
  );
  platform.ipc.handle("app:version", () => "2.69.0");
  const window = platform.createWindow({
    title: "Tarnwick",
    width: 1280,
    height: 820,
    minWidth: 880,
    minHeight: 600,
    backgroundColor: "#0a0a0a",
    bridge: true,
    embeddedViews: true,
  });
  window.on("ready-to-show", () => window.show());
  await window.load("app://bundle/index.html");
} else {
  platform.app.quit();
}
