import { readFileSync } from "node:fs";
import { failure } from "../shared/errors.ts";
import type { Group } from "../shared/group.ts";

const TYPES = { css: "text/css", js: "text/javascript", svg: "image/svg+xml" };
const FILES = ["site.css", "mark.svg", "phone.js"];

export const siteGroup: Group = {
  mount(app) {
    app.get("/", (c) => c.redirect("/dashboard"));
    app.get("/site/:file", (c) => {
      const file = c.req.param("file");
      if (!FILES.includes(file)) throw failure(404, "There is nothing at this address.");
      const type = TYPES[file.split(".").pop() as keyof typeof TYPES];
      return c.body(readFileSync(new URL(file, import.meta.url), "utf8"), 200, { "content-type": type });
    });
  },
};
