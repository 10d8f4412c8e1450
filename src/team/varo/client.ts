import { moduleRequest } from "../../services/controlPlane/client.ts";
import { streamModuleAnswer } from "../../services/controlPlane/moduleAnswer.ts";

export interface VaroTurn {
  role: "user" | "assistant";
  content: string;
}

export interface VaroSource {
  /** What the marks in the answer name: [1]. */
  n: number;
  title: string;
  snippet: string;
}

export interface VaroAction {
  id: string;
  /** "run_task" hands work to a team member; everything else posts something. */
  kind: string;
  summary: string;
  /** "pending", "done", "canceled"; anything else: it failed. */
  status: string;
}

export interface VaroStatus {
  /** Whether a model on this computer answers: as one likes, never, always. */
  device?: "allowed" | "off" | "required";
  /** Where questions can be mailed to. */
  email_address?: string | null;
}

export interface CourseSummary {
  id: string;
  title: string;
  status: "draft" | "published";
  lessons: number;
  questions: number;
  /** Of the last attempt, in percent. */
  my_score: number | null;
  passed: boolean;
}

export interface VaroCourse {
  id: string;
  title: string;
  status: "draft" | "published";
  can_edit: boolean;
  lessons: { title: string; body: string; cites: number[] }[];
  /** The place of the right option is told only to those who may edit. */
  quiz: { question: string; options: string[]; answer?: number }[];
  pass_mark: number;
  sources: { n: number; title: string }[];
  my_score: number | null;
}

export interface CourseAttempt {
  /** In the order of the quiz. */
  results: { correct: boolean; explain: string; cites: number[]; answer: number }[];
  score: number;
  passed: boolean;
}

export interface CourseResultsReport {
  taken: number;
  passed: number;
  people: { email: string; passed: boolean; score: number; attempts: number }[];
}

const sentences = {
  always: { 401: "Sign in again to use VARO." },
  otherwise: {
    402: "Your workspace has used its included AI usage.",
    403: "VARO isn't available to you in this workspace.",
  },
};
const varoRequest = moduleRequest("/v1/varo", sentences);
const part = encodeURIComponent;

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
    brokenText: (reason) => reason || "VARO couldn't answer.",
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
export const createCourse = (topic: string) =>
  varoRequest<VaroCourse>("/courses", { method: "POST", body: { topic: topic.trim().slice(0, MAX_TOPIC) } });
export const getCourse = (id: string) => varoRequest<VaroCourse>(`/courses/${part(id)}`);
export const updateCourse = (id: string, body: Pick<VaroCourse, "status">) =>
  varoRequest<VaroCourse>(`/courses/${part(id)}`, { method: "PATCH", body });
export const deleteCourse = (id: string) => varoRequest(`/courses/${part(id)}`, { method: "DELETE" });
/** One place of an option for each question, or -1. */
export const submitCourseAttempt = (id: string, answers: readonly number[]) =>
  varoRequest<CourseAttempt>(`/courses/${part(id)}/attempts`, { method: "POST", body: { answers } });
export const getCourseResults = (id: string) =>
  varoRequest<CourseResultsReport>(`/courses/${part(id)}/results`);
