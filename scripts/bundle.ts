/** Puts programs of this repository and the libraries that they need into few files. */
import { type InputOptions, type OutputOptions, type RolldownPluginOption, rolldown } from "rolldown";

/** Their programs and native code are found beside their own files, so they stay packages. */
export const PACKAGES = [
  "@lydell/node-pty",
  "@vscode/ripgrep",
  "@parcel/watcher",
  "@napi-rs/keyring",
  "typescript",
  "typescript-language-server",
  "prettier",
];

export async function bundle(
  input: NonNullable<InputOptions["input"]>,
  output: OutputOptions,
  plugins: RolldownPluginOption = [],
): Promise<void> {
  const made = await rolldown({
    input,
    plugins,
    platform: "node",
    // Packages' builds for CommonJS may hide from the bundler what they load.
    resolve: { mainFields: ["module", "main"] },
    external: (id) => PACKAGES.some((name) => id === name || id.startsWith(`${name}/`)),
    logLevel: "warn",
  });
  await made.write({ format: "esm", minify: "dce-only", ...output });
  await made.close();
}
