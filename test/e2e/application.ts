import { existsSync } from "node:fs";
import { chmod, mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { isDeepStrictEqual } from "node:util";
import { expect, onTestFinished, type RunnerTask } from "vitest";
import { endLeftoverBrowser } from "../../host/platform/leftover-browser";
import { BROWSER_ORIGIN } from "../../host/platform/origin";
import { DrivenApplication, pickVault, repository } from "../driven-application";

type Files = Readonly<Record<string, string | Uint8Array>>;

export interface ApplicationOptions {
  /** Files the vault folder holds before the first start, by path. */
  readonly files?: Files;
  readonly env?: Readonly<Record<string, string>>;
}

/** The window that tests share, also those of several files. */
let shared: Application | null = null;
globalThis.endSharedWindow = async () => shared?.remove();
/** The file whose tests share its vault, too. */
let sharedBy: string | undefined;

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
   * An open vault for a test that only wants files of its own there, beside others that it leaves as they are: the tests
   * of a file that follow each other share it.
   */
  static async share(files: Files): Promise<Application> {
    const { testPath } = expect.getState();
    if (shared && sharedBy === testPath) {
      shared.endWhenTestFails();
      await shared.add(files);
      return shared;
    }
    const application = await Application.visit(files);
    sharedBy = testPath;
    return application;
  }

  /**
   * An open vault of its own for a test that may come into a window where another vault was open, also by another file.
   * Nothing is left of that, and to go there takes a fraction of a start. Where a test has failed or wants another
   * environment, there is a new window.
   */
  static async visit(files: Files, env: ApplicationOptions["env"] = {}): Promise<Application> {
    sharedBy = undefined;
    if (!isDeepStrictEqual(shared?.env, env) || !(await shared?.isAsOpened().catch(() => false))) {
      await shared?.remove();
      shared = null;
    }
    const application = shared ?? (await Application.lay(env));
    application.endWhenTestFails();
    if (shared) await application.changeVault(files);
    else await application.openFirstVault(files);
    shared = application;
    return application;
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
  /** What its window was like at first. */
  private opened = "";

  override get vault(): string {
    return path.join(this.folder, this.visits === 0 ? "" : String(this.visits), "vault");
  }

  /** Whether its window is as before the first test, once the driver has let go of all that was set up through it. */
  private async isAsOpened(): Promise<boolean> {
    // The size that a test has chosen would stay.
    if (this.page.viewportSize()) {
      await this.page.setViewportSize(await this.page.evaluate(() => ({ width: outerWidth, height: outerHeight })));
    }
    await this.connect();
    return (await this.page.evaluate(describeWindow)) === this.opened;
  }

  private async openFirstVault(files: Files): Promise<void> {
    await this.add(files);
    await this.open();
    this.opened = await this.page.evaluate(describeWindow);
    await pickVault(this.page);
  }

  /** Opens another vault as if it were the first. */
  private async changeVault(files: Files): Promise<void> {
    const { page } = this;
    this.visits += 1;
    await mkdir(this.vault, { recursive: true });
    await this.add(files);
    await this.chooseFolder(this.vault);
    // An address of the application where nothing runs that could keep something once more.
    await page.evaluate(() => location.assign("/build-version.json"));
    await page.waitForURL("**/build-version.json");
    const store = await page.context().newCDPSession(page);
    const storageTypes = "local_storage,indexeddb,file_systems,cache_storage";
    await store.send("Storage.clearDataForOrigin", { origin: BROWSER_ORIGIN, storageTypes });
    await page.evaluate(async () => {
      sessionStorage.clear();
      await navigator.clipboard.writeText("");
      const { vault } = quimbelNative!;
      const selected = await vault.select();
      for (const { identity } of await vault.listRecent()) {
        if (identity !== selected?.identity) await vault.forgetRecent(identity);
      }
    });
    // By now the host has done what the page from before had still asked for.
    await rm(path.join(this.userData, "texts"), { recursive: true, force: true });
    await page.goto(BROWSER_ORIGIN);
    const panel = page.getByRole("complementary", { name: "Files" });
    await panel.getByRole("button", { name: "vault", exact: true }).waitFor();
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

/** What a test may have left of which the driver doesn't let go. */
function describeWindow(): string {
  return [innerWidth, innerHeight, devicePixelRatio, Notification.permission].join();
}
