/*
 * Shows one course: its lessons with their sources, then the quiz. Those who may edit it also get
 * buttons to publish, to see results and to delete. The course comes from a cloud query keyed by
 * its id; a change of status goes through that query's act, while deletion goes through a separate
 * action and ends by leaving the view.
 */
import { useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { Tag } from "../../../app/controls/Tag.tsx";
import { confirmAction } from "../../../app/notices/notices.ts";
import { BackButton } from "../../../app/suite/BackButton.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteView } from "../../../app/suite/SuiteView.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { deleteCourse, getCourse, updateCourse } from "../client.ts";
import { CourseCitations } from "./CourseCitations.tsx";
import { CourseResults } from "./CourseResults.tsx";
import { Quiz } from "./Quiz.tsx";

interface CourseViewProps {
  id: string;
  onBack(): void;
}

export function CourseView({ id, onBack }: CourseViewProps) {
  const { data: course, error, act } = useCloudQuery(["varo-course", id], () => getCourse(id));
  const [showsResults, setShowsResults] = useState(false);
  // Holds the failure of a deletion, which is shown ahead of the query's own error.
  const { error: problem, run } = useAction();
  // Made before the first return, so there is a way back while the course loads and when loading
  // fails.
  const back = (
    <div>
      <BackButton to="All training" onClick={onBack} />
    </div>
  );
  // The error takes up the whole view only while there is no course. Once one is loaded, an error
  // appears above the lessons instead.
  if (!course)
    return (
      <SuiteView className="varo-course">
        {back}
        {error ? <SuiteError text={error} /> : <p className="suite-hint">Loading…</p>}
      </SuiteView>
    );
  // Decides the tag, the label of the button and the status it sends: a draft is sent "published",
  // and a course of another status is sent "draft".
  const isDraft = course.status === "draft";
  const remove = async () => {
    const question = {
      title: `Delete “${course.title}”?`,
      message: "Everybody's results go with it.",
      confirmLabel: "Delete",
      danger: true,
    };
    // A refusal ends here, before anything is sent.
    if (!(await confirmAction(question))) return;
    // Must finish before onBack, which makes the list load again and could otherwise still find
    // the course there. If it fails, onBack is skipped, the view stays open and run provides the
    // error.
    await deleteCourse(id);
    onBack();
  };
  return (
    <SuiteView className="varo-course" aria-label={course.title}>
      {back}
      <div className="suite-bar">
        <h3 className="selectable">{course.title}</h3>
        {isDraft && <Tag>draft</Tag>}
        {course.can_edit && (
          <span className="suite-actions varo-end">
            <Button
              onClick={() => void act(() => updateCourse(id, { status: isDraft ? "published" : "draft" }))}
            >
              {isDraft ? "Publish to everyone" : "Unpublish"}
            </Button>
            <Button aria-expanded={showsResults} onClick={() => setShowsResults(!showsResults)}>
              Results
            </Button>
            <Button onClick={() => void run(remove)}>Delete</Button>
          </span>
        )}
      </div>
      <SuiteError text={problem ?? error} />
      {showsResults && <CourseResults id={id} />}
      {course.lessons.map(({ title, body, cites }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lessons of a course stay as they are
        <article key={index} className="varo-lesson selectable">
          <strong>
            {index + 1}. {title}
          </strong>
          <p className="suite-text">{body}</p>
          <CourseCitations numbers={cites} course={course} />
        </article>
      ))}
      <Quiz course={course} />
    </SuiteView>
  );
}
