/** Answers, proposals and courses of VARO, as the window and the control plane exchange them. */
import type { Target } from "../target.ts";

export interface VaroTurn {
  role: "user" | "assistant";
  content: string;
}

export interface VaroSource {
  /** What the marks in the answer name: [1]. */
  n: number;
  title: string;
  snippet: string;
  /** What it stands in. */
  target?: Target;
}

export interface VaroAction {
  id: string;
  /** "run_task" hands work to a team member; everything else posts something. */
  kind: string;
  summary: string;
  /** "pending", "done", "canceled"; anything else: it failed. */
  status: string;
  /** What has come of it. */
  target?: Target;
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
