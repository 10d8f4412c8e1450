/*
 * Keeps training courses and the attempts at their quizzes, and decides who sees which part of
 * them. A course's text is one JSON column that is merged with its row on reading, and courses are
 * read through a single query that hides drafts from those who can't edit. That the texts behind a
 * course are open to everybody is checked when it is added and when it is published, not each time
 * it is read. Scores are stored as whole percentages, and whether one passes is worked out on
 * reading.
 */
import type {
  CourseAttempt,
  CourseResultsReport,
  CourseSummary,
  VaroCourse,
} from "../../../src/lib/varo/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import { everybodyIn } from "../../rights/items.ts";
import { can } from "../../rights/roles.ts";
import { isClosed } from "../../search/search.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import type { CourseText } from "./writing.ts";

export const courseMigrations: Migrations = {
  group: "varo-courses",
  steps: [
    `CREATE TABLE varo_courses (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       status TEXT NOT NULL,
       -- Lessons, quiz and sources, as JSON
       text TEXT NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX varo_courses_by_tenant ON varo_courses (tenant_id, created_at);
     CREATE TABLE varo_attempts (
       id INTEGER PRIMARY KEY,
       course_id TEXT NOT NULL REFERENCES varo_courses (id) ON DELETE CASCADE,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       score INTEGER NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX varo_attempts_by_course ON varo_attempts (course_id, account_id, id);`,
  ],
};

/**
 * In percent, and reaching it is enough: four right answers of five make 80 and pass. A change
 * here also changes the outcome of attempts already stored, as those hold just the score.
 */
const PASS_MARK = 80;

interface Row {
  id: string;
  status: "draft" | "published";
  /**
   * A `CourseText` as JSON.
   */
  text: string;
  /** Of the last attempt. */
  my_score: number | null;
}
interface Course extends Omit<Row, "text">, CourseText {}

/** Managers write courses and decide when the others see them. */
export const canEdit = (db: Database, account: Account): boolean => can(db, account, "manager");

/**
 * `condition` becomes part of the SQL, so it must be fixed text with a placeholder for each value.
 * It stands after the other placeholders, which is why `values` come last. For managers the bound
 * 1 makes the status condition true, so they get drafts too.
 */
const selectCourses = (db: Database, account: Account, condition = "", ...values: string[]): Course[] =>
  db
    .all<Row>(
      `SELECT id, status, text,
         (SELECT score FROM varo_attempts WHERE course_id = c.id AND account_id = ? ORDER BY id DESC LIMIT 1) AS my_score
       FROM varo_courses c WHERE tenant_id = ? AND (status = 'published' OR ?) ${condition}
       ORDER BY created_at DESC`,
      account.id,
      account.tenantId,
      Number(canEdit(db, account)),
      ...values,
    )
    .map(({ text, ...course }) => ({ ...course, ...(JSON.parse(text) as CourseText) }));

/**
 * Somebody without an attempt keeps a `my_score` of null, which counts as 0 for `passed`.
 */
export const listCourses = (db: Database, account: Account): CourseSummary[] =>
  selectCourses(db, account).map(({ id, title, status, lessons, quiz, my_score }) => ({
    id,
    title,
    status,
    lessons: lessons.length,
    questions: quiz.length,
    my_score,
    passed: (my_score ?? 0) >= PASS_MARK,
  }));

/**
 * A course of another workspace and a draft that the person may not see both give the same 404, so
 * the reply doesn't tell whether it exists.
 */
export function requireCourse(db: Database, account: Account, id: string): Course {
  const [course] = selectCourses(db, account, "AND id = ?", id);
  if (!course) throw failure(404, "This course doesn't exist, or it isn't published.");
  return course;
}

/**
 * Visibility is checked before the role, so the 403 is reached just for published courses; a draft
 * stays a 404.
 */
export function requireEditable(db: Database, account: Account, id: string): Course {
  const course = requireCourse(db, account, id);
  if (!canEdit(db, account)) throw failure(403, "Only managers can change courses and see the results.");
  return course;
}

/** Who sits the quiz doesn't get the answers with it. */
export function describeCourse(db: Database, account: Account, id: string): VaroCourse {
  // `found` tells where the texts are and is for the checks on the server, so it isn't sent along.
  const { found: _found, ...course } = requireCourse(db, account, id);
  const can_edit = canEdit(db, account);
  // Built from named fields, so `explain` and `cites` stay out for everybody: an explanation would
  // give the answer away.
  const quiz = course.quiz.map(({ question, options, answer }) => ({
    question,
    options,
    ...(can_edit && { answer }),
  }));
  return { ...course, quiz, can_edit, pass_mark: PASS_MARK };
}

/** A course repeats the texts that it was made of, and is for everybody: so everybody must be allowed to read them. */
function requireOpenTexts(db: Database, { tenantId }: Account, { found = [] }: CourseText): void {
  // Asks with the rights of everybody, not of the manager. A course without `found` has nothing to
  // compare and passes.
  if (!found.some((text) => isClosed(db, everybodyIn(tenantId), text))) return;
  throw failure(
    409,
    "A text that this course is made of isn't open to everybody any more. Have the course written again.",
  );
}

/**
 * Begins as a draft, whoever adds it. The texts are checked here because one may have been closed
 * while the model was writing.
 */
export function addCourse(db: Database, account: Account, text: CourseText): string {
  requireOpenTexts(db, account, text);
  const { tenantId } = account;
  const id = newId("course");
  const now = new Date().toISOString();
  db.run("INSERT INTO varo_courses VALUES (?, ?, 'draft', ?, ?)", id, tenantId, JSON.stringify(text), now);
  return id;
}

export function setCourseStatus(db: Database, account: Account, id: string, status: Course["status"]): void {
  const course = requireEditable(db, account, id);
  // Going back to draft skips this check, so a course can still be withdrawn after one of its
  // texts was closed.
  if (status === "published") requireOpenTexts(db, account, course);
  db.run("UPDATE varo_courses SET status = ? WHERE id = ?", status, id);
}

/**
 * Checks no rights and no workspace: callers pass an id that came from `requireEditable`. The
 * attempts are declared to go with the course.
 */
export const deleteCourse = (db: Database, id: string) => db.run("DELETE FROM varo_courses WHERE id = ?", id);

export function takeQuiz(
  db: Database,
  account: Account,
  id: string,
  answers: readonly number[],
): CourseAttempt {
  // Managers can sit the quiz of a draft too, as they can see it.
  const { quiz } = requireCourse(db, account, id);
  // Answers are matched to questions by their place, so a different count would mark the wrong
  // ones.
  if (answers.length !== quiz.length) throw failure(422, "The quiz has changed. Open the course again.");
  // The right answers and explanations go out here, after the attempt was made.
  const results = quiz.map(({ answer, explain, cites }, index) => ({
    correct: answers[index] === answer,
    explain,
    cites,
    answer,
  }));
  // Five right of six give 83.3, stored as 83. A written quiz has at least one question, so
  // nothing is divided by zero.
  const score = Math.round((100 * results.filter(({ correct }) => correct).length) / quiz.length);
  db.run(
    "INSERT INTO varo_attempts (course_id, account_id, score, created_at) VALUES (?, ?, ?, ?)",
    id,
    account.id,
    score,
    new Date().toISOString(),
  );
  return { results, score, passed: score >= PASS_MARK };
}

/** The last attempt of each person counts. */
export function listResults(db: Database, id: string): CourseResultsReport {
  const people = db
    .all<{ email: string; score: number; attempts: number }>(
      // With max(), SQLite takes the other columns from the same row.
      `SELECT a.email, t.score, count(*) AS attempts, max(t.id)
       FROM varo_attempts t JOIN accounts a ON a.id = t.account_id WHERE t.course_id = ?
       GROUP BY a.id ORDER BY a.email`,
      id,
    )
    .map(({ email, score, attempts }) => ({ email, score, attempts, passed: score >= PASS_MARK }));
  // Counts people rather than attempts; whoever hasn't sat the quiz isn't in the list.
  return { taken: people.length, passed: people.filter(({ passed }) => passed).length, people };
}
