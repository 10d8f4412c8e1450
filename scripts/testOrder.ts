import { BaseSequencer, type TestSpecification } from "vitest/node";

const UNIT_TESTS_BESIDE_EACH = 4;
/** Where no run before tells how long each file takes, its size does. These are short, and work in sandboxes. */
const LONG = "/tarnwick-control-plane/cloud-runs/";

/**
 * The application's tests mostly wait, the unit tests compute. Side by side they keep all processors at work, and the
 * short unit tests fill the end.
 */
export class TestOrder extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    // Within each project those that take longest come first.
    const sorted = await super.sort(files);
    const application = sorted.filter(({ project }) => project.name === "e2e");
    const unit = sorted.filter(({ project }) => project.name !== "e2e");
    const others = [true, false].flatMap((isLong) =>
      unit.filter(({ moduleId }) => moduleId.includes(LONG) === isLong),
    );
    const mixed = application.flatMap((file) => [file, ...others.splice(0, UNIT_TESTS_BESIDE_EACH)]);
    return [...mixed, ...others];
  }
}
