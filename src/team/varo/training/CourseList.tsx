/*
 * Lists the workspace's courses, or shows one course in their stead while coursePlace holds its
 * id. The form for a new course puts the new id into the same place, so a course opens as soon as
 * it is written. Going back empties the place and loads the list again.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { Tag } from "../../../app/controls/Tag.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteView } from "../../../app/suite/SuiteView.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { usePlace } from "../../../app/usePlace.ts";
import { createCourse, listCourses, MAX_TOPIC } from "../client.ts";
import { coursePlace } from "../places.ts";
import { CourseView } from "./CourseView.tsx";
import "./training.css";

export function CourseList() {
  // Both hooks run before the early return for an opened course, as React needs the same hooks in
  // each render.
  const { data, error, reload } = useCloudQuery(["varo-courses"], listCourses);
  const [opened, setOpened] = usePlace(coursePlace);
  if (opened) {
    // The list is loaded again because a course may have been published, deleted or taken while it
    // was open.
    const onBack = () => {
      setOpened(null);
      void reload();
    };
    // The key gives each course a fresh view, so an open results section doesn't carry over to
    // another course.
    return <CourseView key={opened} id={opened} onBack={onBack} />;
  }
  // Until data arrives, neither the form nor the empty note shows, because both wait for a
  // definite value. A score of 0 still gets its tag, since only null means that there is no score.
  return (
    <SuiteView className="varo-training" aria-label="Training">
      {data?.can_create && <NewCourse onDone={setOpened} />}
      <SuiteError text={error} />
      {data?.courses.length === 0 && (
        <EmptyState
          icon="book"
          title={data.can_create ? "No training yet." : "No training has been published yet."}
        />
      )}
      <ul className="varo-courses">
        {data?.courses.map(({ id, title, status, lessons, questions, my_score, passed }) => (
          <li key={id}>
            <button type="button" onClick={() => setOpened(id)}>
              <strong>{title}</strong>
              <span className="suite-bar">
                {status === "draft" && <Tag>draft</Tag>}
                <small className="suite-hint">
                  {lessons} lessons · {questions} questions
                </small>
                {my_score !== null && <Tag tone={passed ? "ok" : "fail"}>{my_score}%</Tag>}
              </span>
            </button>
          </li>
        ))}
      </ul>
    </SuiteView>
  );
}

/**
 * Counted after trimming: " ab " has two characters and keeps the button disabled.
 */
const MIN_TOPIC = 3;

function NewCourse({ onDone }: { onDone(id: string): void }) {
  const [topic, setTopic, sendOnce] = useDraft("topic of a course", "");
  const { busy, error, run } = useAction();
  const isTooShort = topic.trim().length < MIN_TOPIC;
  // Checks the length itself, so it doesn't depend on the disabled button.
  const create = async () => {
    if (!isTooShort)
      await run(async () => {
        const { id } = await sendOnce(() => createCourse(topic));
        // Reached only when the course was created. If the request fails, the topic stays in the
        // field for another try. It is cleared before onDone, which takes this form off the
        // screen.
        setTopic("");
        onDone(id);
      });
  };
  return (
    <form
      className="varo-new-course"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void create();
      }}
    >
      <p className="suite-hint">Write a course from your workspace's documents</p>
      <div className="suite-add">
        <TextField
          aria-label="Topic"
          placeholder="Topic, e.g. our expenses policy"
          maxLength={MAX_TOPIC}
          spellCheck
          value={topic}
          onChange={({ target }) => setTopic(target.value)}
        />
        <Button type="submit" variant="primary" busy={busy} disabled={isTooShort}>
          {busy ? "Writing…" : "Create course"}
        </Button>
      </div>
      <p className="suite-hint">
        Uses only documents everyone in the workspace can open. You review it as a draft before publishing.
      </p>
      <SuiteError text={error} />
    </form>
  );
}
