import { BaseSequencer, type TestSpecification } from "vitest/node";

const UNIT_TESTS_BESIDE_EACH = 5;
/** Where no run before tells how long each file takes, its size does. These are short, and work in sandboxes. */
const LONG = "/tarnwick-control-plane/cloud-runs/";

/**
 * The tests of the services come first, one after the other: workers pass on the modules that these load only as long
 * as no other test comes between. The application's tests mostly wait, those of its views compute; side by side they
 * keep the machine at work, and short ones fill the end.
 */
export class TestOrder extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    // Within each project those that take longest come first.
    const sorted = await super.sort(files);
    const of = (name: string) => sorted.filter(({ project }) => project.name === name);
    const services = of("services");
    const isLong = ({ moduleId }: TestSpecification) => moduleId.includes(LONG);
    const unit = of("unit");
    const mixed = of("e2e").flatMap((file) => [file, ...unit.splice(0, UNIT_TESTS_BESIDE_EACH)]);
    return [...services.filter(isLong), ...services.filter((file) => !isLong(file)), ...mixed, ...unit];
  }
}
