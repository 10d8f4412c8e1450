/*
 * Sends VARO's requests to the control plane: questions, whose answers are streamed, and plain
 * calls for status, proposed actions and courses. Both ways share one table of sentences for
 * refused requests.
 */
import type {
  CourseAttempt,
  CourseResultsReport,
  CourseSummary,
  VaroAction,
  VaroCourse,
  VaroSource,
  VaroStatus,
  VaroTurn,
} from "../../lib/varo/records.ts";
import { moduleRequest } from "../../services/controlPlane/client.ts";
import { streamModuleAnswer } from "../../services/controlPlane/moduleAnswer.ts";

const sentences = {
  always: { 401: "Sign in again to use VARO." },
  otherwise: {
    402: "Your workspace has used its included AI usage.",
    403: "VARO isn't available to you in this workspace.",
  },
};
const varoRequest = moduleRequest("/v1/varo", sentences);
/**
 * Ids go into paths through this, so "a/b" becomes "a%2Fb" and stays one segment.
 */
const part = encodeURIComponent;

/**
 * Counts turns, not exchanges: 12 turns are six questions with their answers. Of eight exchanges,
 * the last six are sent. An even number keeps the pairs whole when the history alternates.
 */
const MOST_TURNS = 12;

interface AnswerListeners {
  onSources(sources: VaroSource[]): void;
  onAction(action: VaroAction): void;
}

export const streamVaroAnswer = (
  question: string,
  history: readonly VaroTurn[],
  { onSources, onAction }: AnswerListeners,
  signal: AbortSignal,
) =>
  streamModuleAnswer("/v1/varo/ask", {
    body: { question, history: history.slice(-MOST_TURNS) },
    signal,
    sentences,
    // An empty reason falls back to the general sentence.
    brokenText: (reason) => reason || "VARO couldn't answer.",
    // Events other than these two kinds are ignored, and so is a "sources" event without a list.
    onEvent({ kind, sources, action }) {
      if (kind === "sources" && Array.isArray(sources)) onSources(sources);
      if (kind === "action" && action) onAction(action as VaroAction);
    },
  });

export const getVaroStatus = () => varoRequest<VaroStatus>("/status");
export const confirmVaroAction = (id: string) =>
  varoRequest<VaroAction>(`/actions/${part(id)}/confirm`, { method: "POST" });
export const cancelVaroAction = (id: string) =>
  varoRequest<VaroAction>(`/actions/${part(id)}/cancel`, { method: "POST" });

export const MAX_TOPIC = 500;
export const listCourses = () => varoRequest<{ courses: CourseSummary[]; can_create: boolean }>("/courses");
/**
 * Trims before cutting, so blanks at the start do not use up the 500 characters.
 */
export const createCourse = (topic: string) =>
  varoRequest<VaroCourse>("/courses", { method: "POST", body: { topic: topic.trim().slice(0, MAX_TOPIC) } });
export const getCourse = (id: string) => varoRequest<VaroCourse>(`/courses/${part(id)}`);
/**
 * The type lets a caller change nothing but the status.
 */
export const updateCourse = (id: string, body: Pick<VaroCourse, "status">) =>
  varoRequest<VaroCourse>(`/courses/${part(id)}`, { method: "PATCH", body });
export const deleteCourse = (id: string) => varoRequest(`/courses/${part(id)}`, { method: "DELETE" });
/** One place of an option for each question, or -1. */
export const submitCourseAttempt = (id: string, answers: readonly number[]) =>
  varoRequest<CourseAttempt>(`/courses/${part(id)}/attempts`, { method: "POST", body: { answers } });
export const getCourseResults = (id: string) =>
  varoRequest<CourseResultsReport>(`/courses/${part(id)}/results`);
