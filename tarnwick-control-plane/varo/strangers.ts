/** Rows for strangers.test.ts. */
import { type Subject, secretOf } from "../testing/strangers.ts";
import type { TestAccount, TestControlPlane } from "../testing/testControlPlane.ts";
import { proposeAction } from "./answers/actions.ts";
import { addCourse } from "./courses/courses.ts";

/**
 * The control plane comes as a function, so it is asked for when a subject is made and not while
 * this table is being built.
 */
export const varoSubjects = (cloud: () => TestControlPlane): Record<string, Subject> => {
  const makeCourse = (who: TestAccount) => {
    // The title carries the account's secret. The single question has option 0 as its right
    // answer, which is what the attempts route below sends with `answers: [0]`.
    const course = {
      title: secretOf(who),
      lessons: [],
      quiz: [{ question: "Why?", options: ["a", "b"], answer: 0, explain: "", cites: [] }],
      sources: [],
    };
    return addCourse(cloud().services.db, who.account, course);
  };
  return {
    "VARO's proposals": {
      async make(who) {
        const name = secretOf(who);
        const channel = await who.json<{ id: string; kind: "private"; name: string }>("/v1/spaces/channels", {
          name,
          private: true,
        });
        const post = { kind: "post_message" as const, text: name };
        // `channel` is spread last, so what the route has answered wins over the placeholders
        // before it.
        const proposal = { ...post, channel: { topic: "", member: true, unread: 0, people: [], ...channel } };
        // The action is proposed but neither confirmed nor canceled here, which leaves both steps
        // to the routes below.
        return { id: proposeAction(cloud().services.db, who.account, proposal).id };
      },
      routes: { "POST /v1/varo/actions/:id/confirm": {}, "POST /v1/varo/actions/:id/cancel": {} },
    },
    "drafts of courses": {
      make: async (who) => ({ id: makeCourse(who) }),
      routes: {
        "GET /v1/varo/courses": {},
        "GET /v1/varo/courses/:id": {},
        "POST /v1/varo/courses/:id/attempts": { body: { answers: [0] } },
        "GET /v1/varo/courses/:id/results": {},
        "PATCH /v1/varo/courses/:id": { body: { status: "published" } },
        "DELETE /v1/varo/courses/:id": {},
      },
    },
  };
};
