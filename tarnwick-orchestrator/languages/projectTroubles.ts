/**
 * What keeps a server from reading the project. It finds little or nothing wrong in the texts then, which doesn't make
 * them right.
 */
import path from "node:path";
import { fileURLToPath } from "node:url";
import { type Diagnostic, DiagnosticSeverity } from "vscode-languageserver-protocol/node";
import { isInside } from "../workspace/roots.ts";

/** How rust-analyzer tells about itself, when asked to. */
export interface ServerStatus {
  health: "ok" | "warning" | "error";
  message?: string | null;
}

const atStart = (message: string, severity: DiagnosticSeverity = DiagnosticSeverity.Error): Diagnostic => ({
  range: { start: { line: 0, character: 0 }, end: { line: 0, character: 0 } },
  severity,
  message,
});

export function troublesOf({ health, message }: ServerStatus): Diagnostic[] {
  if (health === "ok" || !message) return [];
  return [atStart(message, health === "error" ? DiagnosticSeverity.Error : DiagnosticSeverity.Warning)];
}

/** Said in the project's texts: there people look, and miss what the file would have found in them. */
export const troubleIn = (file: string, { severity, message }: Diagnostic): Diagnostic[] =>
  severity === DiagnosticSeverity.Error ? [atStart(`${path.basename(file)}: ${message}`)] : [];

/** Errors in what describes the project of a file. */
export function troublesAround(
  file: string,
  isProjectFile: (uri: string) => boolean,
  reports: Iterable<[uri: string, report: { diagnostics: readonly Diagnostic[] }]>,
): Diagnostic[] {
  return [...reports].flatMap(([uri, { diagnostics }]) => {
    const error = diagnostics.find(({ severity }) => severity === DiagnosticSeverity.Error);
    if (!error || !isInside(path.dirname(fileURLToPath(uri)), file) || !isProjectFile(uri)) return [];
    return troubleIn(fileURLToPath(uri), error);
  });
}
