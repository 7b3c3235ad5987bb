import { chmod, mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { onTestFinished } from "vitest";
import { endLeftoverBrowser } from "../../host/platform/leftover-browser";
import { DrivenApplication, repository } from "../driven-application";

export interface ApplicationOptions {
  /** Files the vault folder holds before the first start, by path. */
  readonly files?: Readonly<Record<string, string | Uint8Array>>;
  readonly env?: Readonly<Record<string, string>>;
}

/**
 * The application for one test, driven as a person would. Everything is stopped and removed when the test ends; a
 * failed test leaves a screenshot in `test-results/`.
 */
export class Application extends DrivenApplication {
  static async start(options: ApplicationOptions = {}): Promise<Application> {
    const application = await Application.prepare(options);
    await application.open();
    return application;
  }

  /** Lays out the folders without starting anything. */
  static async prepare(options: ApplicationOptions = {}): Promise<Application> {
    const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-e2e-"));
    const application = new Application(folder, options.env);
    onTestFinished(async ({ task }) => {
      if (task.result?.state === "fail") {
        await application.screenshot(path.join(repository, "test-results", `${task.name.replace(/\W+/g, "-")}.png`));
        console.error(application.output);
      }
      await application.kill();
      // It would write its profile into the folder once more.
      await endLeftoverBrowser(path.join(application.userData, "browser"));
      await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
    });
    await mkdir(application.vault);
    for (const [name, content] of Object.entries(options.files ?? {})) {
      const file = path.join(application.vault, name);
      await mkdir(path.dirname(file), { recursive: true });
      await writeFile(file, content);
    }
    // The folder dialog is a program on Linux. This one answers with the folder the test wants chosen.
    const dialog = path.join(folder, "bin/zenity");
    await mkdir(path.dirname(dialog));
    await writeFile(dialog, `#!/bin/sh\ncat "${path.join(folder, "chosen-folder")}"\n`);
    await chmod(dialog, 0o755);
    await application.chooseFolder(application.vault);
    return application;
  }

  /** What the next folder dialog answers. */
  async chooseFolder(folder: string): Promise<void> {
    await writeFile(path.join(this.folder, "chosen-folder"), folder);
  }
}
