/*
 * Puts VARO on the server: its tables, the minutely reading of texts, the job for answers in
 * conversations, and the routes for questions, actions and courses. The routes check the shape of
 * the input, take the account from the request and leave most rules to the functions they call.
 * Two kinds of checks stay here: whether the workspace allows answers from the cloud, and whether
 * somebody may have a course written or use the functions that check no rights themselves.
 */
import { z } from "zod";
import { whileSignedIn } from "../accounts/session.ts";
import type { Group } from "../group.ts";
import { requireRole } from "../rights/roles.ts";
import { followTexts, indexMigrations, refreshIndex } from "../search/textIndex.ts";
import { changeWhole } from "../shared/answerOnce.ts";
import { eventStreamResponse } from "../shared/eventStream.ts";
import { valid } from "../shared/validation.ts";
import { actionMigrations, cancelAction, confirmAction } from "./answers/actions.ts";
import { ask } from "./answers/ask.ts";
import { defineSpacesAnswers } from "./answers/inSpaces.ts";
import {
  addCourse,
  canEdit,
  courseMigrations,
  deleteCourse,
  describeCourse,
  listCourses,
  listResults,
  requireEditable,
  setCourseStatus,
  takeQuiz,
} from "./courses/courses.ts";
import { writeCourse } from "./courses/writing.ts";
import { devicePolicyOf, requireCloudAnswers } from "./devicePolicy.ts";

const turn = z.object({ role: z.enum(["user", "assistant"]), content: z.string().max(50_000) });
/**
 * Trimmed before it is measured, so a question of nothing but spaces is refused as empty.
 */
const question = z.object({
  question: z.string().trim().min(1, "Ask something.").max(4000, "The question is too long."),
  history: z.array(turn).max(12).default([]),
});
const newCourse = z.object({ topic: z.string().trim().min(3, "Name a topic.").max(500) });
const courseStatus = z.object({ status: z.enum(["draft", "published"]) });
/**
 * -1 gets through and counts as wrong, since the place of a right answer is at least 0. The number
 * of answers is compared with the quiz later.
 */
const attempt = z.object({ answers: z.array(z.int().min(-1)).max(100) });

/** Texts are read soon after they were written, so that no question waits for them. */
const READ = "varo-read";

/** The assistant of the workspace: answers with their sources, actions to confirm, and training courses. */
export const varoGroup: Group = {
  migrations: [indexMigrations, actionMigrations, courseMigrations],
  mount(app, services) {
    const { db } = services;
    followTexts(db);
    // Defined before it is scheduled under the same name below.
    services.clock.define(READ, () => refreshIndex(services));
    services.clock.every(READ, "all", "* * * * *");
    defineSpacesAnswers(services);

    app.get("/v1/varo/status", (c) => {
      const { tenantId } = c.var.account;
      // Whoever opens VARO will ask: by then new files have been read.
      void refreshIndex(services);
      // Returned without waiting for the reading that was just started.
      return c.json(devicePolicyOf.read(db, tenantId));
    });
    app.post("/v1/varo/ask", valid("json", question), (c) => {
      const { account } = c.var;
      // Stands outside the generator on purpose: `ask` runs nothing until its events are read, and
      // by then the reply has begun and could no longer be a plain 403.
      requireCloudAnswers(db, account.tenantId);
      // The signal goes to the search for a proposal as well as to the answer, so both calls of
      // the model can be stopped.
      const events = ask(services, account, {
        ...c.req.valid("json"),
        signal: whileSignedIn(c, services.db),
      });
      return eventStreamResponse(events, {}, "end");
    });
    app.post("/v1/varo/actions/:id/confirm", (c) =>
      c.json(confirmAction(services, c.var.account, c.req.param("id"))),
    );
    app.post("/v1/varo/actions/:id/cancel", (c) =>
      c.json(cancelAction(db, c.var.account, c.req.param("id"))),
    );

    app.get("/v1/varo/courses", (c) =>
      c.json({ courses: listCourses(db, c.var.account), can_create: canEdit(db, c.var.account) }),
    );
    app.post("/v1/varo/courses", valid("json", newCourse), async (c) => {
      const { account } = c.var;
      // Asked before the model is, so nobody else can set off the long writing.
      requireRole(db, account, "manager");
      const text = await writeCourse(
        services,
        account,
        c.req.valid("json").topic,
        whileSignedIn(c, services.db),
      );
      // Begins after the model is done, so the checks, the insert and the reading back belong
      // together without the wait in between.
      return changeWhole(db, () => {
        // The role may have been taken away while the model was writing.
        requireRole(db, account, "manager");
        return c.json(describeCourse(db, account, addCourse(db, account, text)), 201);
      });
    });
    app.get("/v1/varo/courses/:id", (c) => c.json(describeCourse(db, c.var.account, c.req.param("id"))));
    app.patch("/v1/varo/courses/:id", valid("json", courseStatus), (c) => {
      const id = c.req.param("id");
      setCourseStatus(db, c.var.account, id, c.req.valid("json").status);
      // Read back after the change, so the reply has the new status. A refusal above throws before
      // this is reached.
      return c.json(describeCourse(db, c.var.account, id));
    });
    app.delete("/v1/varo/courses/:id", (c) => {
      // The argument is worked out first, so a missing course or role throws before anything is
      // deleted.
      deleteCourse(db, requireEditable(db, c.var.account, c.req.param("id")).id);
      return c.body(null, 204);
    });
    app.post("/v1/varo/courses/:id/attempts", valid("json", attempt), (c) =>
      c.json(takeQuiz(db, c.var.account, c.req.param("id"), c.req.valid("json").answers)),
    );
    // Here too `requireEditable` runs first, as the results hold the email addresses and scores of
    // others.
    app.get("/v1/varo/courses/:id/results", (c) =>
      c.json(listResults(db, requireEditable(db, c.var.account, c.req.param("id")).id)),
    );
  },
};
