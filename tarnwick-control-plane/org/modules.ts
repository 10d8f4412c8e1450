/*
 * Tells the application which modules a workspace has switched on. Only the disabled ids are
 * stored, so a module added to the list later is on until somebody switches it off.
 */
import { z } from "zod";
import type { Group } from "../group.ts";
import { tenantSetting } from "../shared/tenantSettings.ts";

/** Modules of the application; "build" can't be switched off. */
export const MODULES = {
  run: "Run",
  design: "Design",
  spaces: "Spaces",
  manage: "Manage",
  varo: "VARO",
  connect: "Connect",
  core: "Core",
} as const;

export const disabledModules = z.object({ disabled: z.array(z.string()).default([]) });
export const disabledModulesOf = tenantSetting("modules", disabledModules);

export const modulesGroup: Group = {
  mount(app, { db }) {
    app.get("/v1/modules", (c) => {
      const { disabled } = disabledModulesOf.read(db, c.var.account.tenantId);
      // "build" is added by hand because MODULES leaves it out. With `disabled` as ["run"], "run"
      // gets false and "design" true.
      const modules = ["build", ...Object.keys(MODULES)].map((id) => ({
        id,
        org_enabled: !disabled.includes(id),
        role_allowed: true,
      }));
      return c.json({ staff: false, modules });
    });
  },
};
