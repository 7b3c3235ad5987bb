import { readFileSync } from "node:fs";
import { BaseSequencer, type TestSpecification } from "vitest/node";

/**
 * Files that want the same surroundings follow each other. A worker ends where these change, and with it all that it
 * has loaded. Window tests that need windows of their own come before those that share one, which would stand idle
 * meanwhile.
 */
export class TestOrder extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const groups = new Map<string, TestSpecification[]>();
    for (const file of await super.sort(files)) {
      const surroundings = surroundingsOf(file);
      groups.set(surroundings, [...(groups.get(surroundings) ?? []), file]);
    }
    return [...groups.values()].flatMap((group) => [
      ...group.filter((file) => !sharesWindow(file)),
      ...group.filter(sharesWindow),
    ]);
  }
}

function surroundingsOf({ project, moduleId }: TestSpecification): string {
  return [project.name, ...(readFileSync(moduleId, "utf8").match(/@vitest-environment.*/g) ?? [])].join();
}

function sharesWindow({ moduleId }: TestSpecification): boolean {
  return /Application\.(share|visit)\(/.test(readFileSync(moduleId, "utf8"));
}
