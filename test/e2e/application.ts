import { existsSync } from "node:fs";
import { chmod, mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { onTestFinished, type RunnerTask } from "vitest";
import { endLeftoverBrowser } from "../../host/platform/leftover-browser";
import { DrivenApplication, pickVault, repository } from "../driven-application";

type Files = Readonly<Record<string, string | Uint8Array>>;

export interface ApplicationOptions {
  /** Files the vault folder holds before the first start, by path. */
  readonly files?: Files;
  readonly env?: Readonly<Record<string, string>>;
}

/** The window that the tests of this file share. */
let shared: Application | null = null;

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

  /**
   * An open vault for a test that only wants files of its own there, beside others that it leaves as they are. Such
   * tests share one window, since its start takes longer than they do. Where one has failed, the next gets a new one.
   */
  static async share(files: Files): Promise<Application> {
    const application = shared ?? (await Application.lay());
    application.endWhenTestFails();
    await application.add(files);
    if (application !== shared) {
      await application.open();
      await pickVault(application.page);
      shared = application;
    }
    return application;
  }

  /**
   * An open vault of its own for a test that may come into a window where another vault was open. To go there takes a
   * fraction of a start.
   */
  static async visit(files: Files): Promise<Application> {
    if (!shared) return Application.share(files);
    const application = shared;
    application.endWhenTestFails();
    await application.changeVault(files);
    return application;
  }

  /** The next file has a window of its own. */
  static async endShared(): Promise<void> {
    const application = shared;
    shared = null;
    await application?.remove();
  }

  /** Lays out the folders without starting anything. */
  static async prepare({ files = {}, env }: ApplicationOptions = {}): Promise<Application> {
    const application = await Application.lay(env);
    onTestFinished(({ task }) => application.finish(task));
    await application.add(files);
    return application;
  }

  private static async lay(env?: ApplicationOptions["env"]): Promise<Application> {
    const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-e2e-"));
    const application = new Application(folder, env);
    await mkdir(application.vault);
    // The folder dialog is a program on Linux. This one answers with the folder the test wants chosen.
    const dialog = path.join(folder, "bin/zenity");
    await mkdir(path.dirname(dialog));
    await writeFile(dialog, `#!/bin/sh\ncat "${path.join(folder, "chosen-folder")}"\n`);
    await chmod(dialog, 0o755);
    await application.chooseFolder(application.vault);
    return application;
  }

  /** How many vaults were open in its window before. */
  private visits = 0;

  override get vault(): string {
    return path.join(this.folder, this.visits === 0 ? "vault" : `vault-${this.visits}`);
  }

  private async changeVault(files: Files): Promise<void> {
    const { page } = this;
    const panel = page.getByRole("complementary", { name: "Files" });
    this.visits += 1;
    await mkdir(this.vault);
    await this.add(files);
    await this.chooseFolder(this.vault);
    // The word that this vault isn't synced would come over what the test wants to press.
    await page.addInitScript(() => {
      if (top === self) sessionStorage.removeItem("quimbel-switched-vault");
    });
    // Whatever the test before has left open may lie over it.
    await panel.getByRole("button", { name: "Switch vault" }).dispatchEvent("click");
    await page.getByRole("button", { name: "Open another folder…" }).click();
    await panel.getByRole("button", { name: path.basename(this.vault), exact: true }).waitFor();
  }

  private endWhenTestFails(): void {
    onTestFinished(async ({ task }) => {
      if (task.result?.state !== "fail") return;
      shared = null;
      await this.finish(task);
    });
  }

  /** What the next folder dialog answers. */
  async chooseFolder(folder: string): Promise<void> {
    await writeFile(path.join(this.folder, "chosen-folder"), folder);
  }

  /** Files that are there already stay as they are. */
  private async add(files: Files): Promise<void> {
    for (const [name, content] of Object.entries(files)) {
      const file = path.join(this.vault, name);
      if (existsSync(file)) continue;
      await mkdir(path.dirname(file), { recursive: true });
      await writeFile(file, content);
    }
  }

  private async finish({ name, result }: Readonly<RunnerTask>): Promise<void> {
    if (result?.state === "fail") {
      await this.screenshot(path.join(repository, "test-results", `${name.replace(/\W+/g, "-")}.png`));
      console.error(this.output);
    }
    await this.remove();
  }

  async remove(): Promise<void> {
    await this.kill();
    // It would write its profile into the folder once more.
    await endLeftoverBrowser(path.join(this.userData, "browser"));
    await rm(this.folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  }
}
