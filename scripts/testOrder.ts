import { BaseSequencer, type TestSpecification } from "vitest/node";

const UNIT_TESTS_BESIDE_EACH = 4;

/**
 * The application's tests mostly wait, the unit tests compute. Side by side they keep all processors at work, and the
 * short unit tests fill the end.
 */
export class TestOrder extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    // Within each project those that take longest come first.
    const sorted = await super.sort(files);
    const application = sorted.filter(({ project }) => project.name === "e2e");
    const others = sorted.filter(({ project }) => project.name !== "e2e");
    const mixed = application.flatMap((file) => [file, ...others.splice(0, UNIT_TESTS_BESIDE_EACH)]);
    return [...mixed, ...others];
  }
}
