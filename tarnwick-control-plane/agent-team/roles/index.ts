/**
 * The jobs that agents are hired for. Each department is a Markdown file: a heading for each role, what the role is
 * for, and what somebody good at it minds. The slug is made of the heading, so a renamed role is a new one.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { slug } from "../../../src/lib/slug.ts";

export interface Role {
  slug: string;
  name: string;
  description: string;
  /** The department. */
  category: string;
  /** "general" for a job that exists everywhere. */
  industry: string;
  /** For the model, not for people. */
  instructions: string;
}

let roles: ReadonlyMap<string, Role> | undefined;

function readRoles(): ReadonlyMap<string, Role> {
  const files = readdirSync(import.meta.dirname).filter((name) => name.endsWith(".md"));
  const all = files.flatMap((name) =>
    readDepartment(readFileSync(path.join(import.meta.dirname, name), "utf8")),
  );
  return new Map(all.map((role) => [role.slug, role]));
}

function readDepartment(text: string): Role[] {
  const [head = "", ...sections] = text.split(/^## /m);
  const category = head.replace(/^# /, "").trim();
  return sections.map((section) => {
    const [name = "", ...lines] = section.trim().split("\n");
    const industry = /^Industry: (.+)$/m.exec(section)?.[1] ?? "general";
    const [description = "", ...instructions] = lines.filter(
      (line) => line.trim() && !line.startsWith("Industry: "),
    );
    return {
      slug: slug(name, "role"),
      name,
      description,
      category,
      industry,
      instructions: instructions.join("\n"),
    };
  });
}

/** By department, then by name. */
export function listRoles(): Role[] {
  roles ??= readRoles();
  return [...roles.values()].sort(
    (a, b) => a.category.localeCompare(b.category, "en") || a.name.localeCompare(b.name, "en"),
  );
}

export function findRole(roleSlug: string): Role | undefined {
  roles ??= readRoles();
  return roles.get(roleSlug);
}
