import { BaseSequencer, type TestSpecification } from "vitest/node";

const UNIT_TESTS_BESIDE_EACH = 4;
/** Where no run before tells how long each file takes, its size does. These are short, and work in sandboxes. */
const LONG = "/tarnwick-control-plane/cloud-runs/";

/**
 * The application's tests mostly wait, the others compute. Side by side they keep all processors at work, and the
 * short unit tests fill the end.
 */
export class TestOrder extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    // Within each project those that take longest come first.
    const sorted = await super.sort(files);
    const of = (name: string) => sorted.filter(({ project }) => project.name === name);
    // One after the other, so that they can share the modules that they load.
    const services = of("services");
    const isLong = ({ moduleId }: TestSpecification) => moduleId.includes(LONG);
    const others = [...services.filter(isLong), ...services.filter((file) => !isLong(file)), ...of("unit")];
    const mixed = of("e2e").flatMap((file) => [file, ...others.splice(0, UNIT_TESTS_BESIDE_EACH)]);
    return [...mixed, ...others];
  }
}
