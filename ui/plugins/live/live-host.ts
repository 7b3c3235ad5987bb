/*
 * Takes the bundles the assistant writes, and earlier or other versions a person picks, from a
 * check through a trial to running for good. `check` reports problems as diagnostics, `preview`
 * starts a trial, and `activate` enables a revision and says whether it runs. Going back to a
 * revision and choosing another version follow one order: try it out, store the decision, then run
 * it. The controller knows what runs and the scoped vault keeps the revisions; the class itself
 * remembers just the latest trial.
 */
import type {
  DisposablePreview,
  LiveActivation,
  LiveDiagnostic,
  LivePluginHost,
} from "../../ai/assistant/plugin-development";
import { checkPluginPlatformCompatibility } from "../../records/plugin-api/compatibility";
import type { LivePluginBundle } from "../../records/plugin-api/live-bundle";
import type { LivePluginContent } from "../../records/plugin-api/live-content";
import type { KeptLiveRevision } from "../../records/plugin-api/live-records";
import { PluginHostError } from "../contracts/errors";
import type { OpenServices } from "../contracts/sessions";
import { ScopedVault } from "../services/scoped-vault";
import type { PluginManagementController } from "../settings/controller";
import type { LiveRevisions } from "../settings/revisions";
import { checkLiveContent } from "./check-content";
import type { OtherLiveVersions } from "./other-version";

export interface LiveHostPorts {
  readonly controller: PluginManagementController;
  readonly openServices: OpenServices;
  readonly others: OtherLiveVersions;
}

/** Runs what the assistant writes: on trial, and for good once the person has approved it. */
export class LiveHost implements LivePluginHost, LiveRevisions {
  /** What somebody looks at. There is one at a time. */
  private trial: DisposablePreview | null = null;

  constructor(private readonly ports: LiveHostPorts) {}

  async check(content: LivePluginContent, isNew: boolean): Promise<readonly LiveDiagnostic[]> {
    const { manifest, javascript, css } = content;
    const compatibility = checkPluginPlatformCompatibility(manifest, "desktop");
    if (!compatibility.ok) {
      const message = `The live plugin doesn't run here. The interface has the version ${compatibility.supportedVersions.join(", ")}, the platform is desktop.`;
      return [{ stage: "compatibility", code: compatibility.code, message, path: "/content/manifest" }];
    }
    // Whoever turns on a plug-in by hand is told of that. For one that is yet to be made, another id is as good.
    if (isNew && (await this.ports.controller.wouldInherit(manifest))) {
      const message = "Another plugin has left data or secrets under this id. Choose another id.";
      return [{ stage: "storage", code: "live.id-used", message, path: "/content/manifest/id" }];
    }
    try {
      // Resolves when the code is acceptable; what it throws may carry a `code` and a `place`,
      // which end up in the diagnostic.
      await checkLiveContent({ pluginId: manifest.id, javascript, css });
      return [];
    } catch (error) {
      const { code = "live.invalid-source", message, place } = error as Error & { code?: string; place?: string };
      return [{ stage: "javascript", code, message: place ? `${message} (${place})` : message }];
    }
  }

  async preview(content: LivePluginContent, signal: AbortSignal | null): Promise<DisposablePreview> {
    const { openLivePreview } = await import("./live-preview");
    // The old trial goes only once the new one has opened, so a version that can't start leaves it
    // in place.
    const preview = await openLivePreview(content, this.ports.openServices, signal);
    // A trial disposed elsewhere stays in this field, so `dispose` may be called on it a second
    // time.
    this.trial?.dispose();
    this.trial = preview;
    return preview;
  }

  /**
   * Failures while enabling come back as a status with a diagnostic. `revision` is the digest that
   * was approved, and it's compared twice: before enabling, and against what runs afterwards.
   */
  async activate({ pluginId, revision }: LivePluginBundle): Promise<LiveActivation> {
    const { controller } = this.ports;
    const failed = (code: string, message: string): LiveActivation => {
      return { status: "activation-failed", diagnostic: { code, message } };
    };
    try {
      await controller.lookAt(pluginId);
      const found = await controller.prepareEnable(pluginId);
      // Another revision may have come in between, which nobody has seen.
      if (found?.digest !== revision) return failed("live.stale", "The plugin changed after it was approved.");
      await controller.approveAndEnable(pluginId, found);
    } catch (error) {
      const { code = "live.activation-failed", message } = error as Error & { readonly code?: string };
      return failed(code, message);
    }
    // Enabling can end without an error though this revision isn't the one running, so what runs
    // is asked for.
    if (controller.find(pluginId)?.activeSnapshot?.digest === revision) return { status: "active" };
    // Thrown messages stand behind the runtime diagnostics in that list, so the last word goes to
    // the plug-in's own code if it said anything.
    const last = (await this.diagnosticsOf(pluginId)).at(-1);
    return last
      ? failed(last.code, last.message)
      : failed("live.activation-failed", "The plugin could not be started.");
  }

  async list(pluginId: string): Promise<readonly KeptLiveRevision[]> {
    return ScopedVault.require().run((data) => data.listLivePluginRevisions(pluginId));
  }

  async read(pluginId: string, revision: string): Promise<LivePluginContent | null> {
    return ScopedVault.require().run((data) => data.readLivePluginRevision(pluginId, revision));
  }

  tryOut(content: LivePluginContent): Promise<DisposablePreview> {
    return this.preview(content, null);
  }

  /**
   * The trial comes before anything is stored, so a version that doesn't start leaves the current
   * one as it was.
   */
  async takeBack(pluginId: string, expectedRevision: string, revision: string): Promise<void> {
    const vault = ScopedVault.require();
    const earlier = await this.read(pluginId, revision);
    // A revision that can't be found skips the trial and leaves the answer to `restoreLivePlugin`.
    if (earlier) await this.requireThatItStarts(earlier);
    const restored = await vault.run((data) => data.restoreLivePlugin({ pluginId, expectedRevision, revision }));
    if (!("bundle" in restored))
      throw new PluginHostError("live.stale", "The plugin has changed meanwhile. Try again.");
    await this.goOn(restored.bundle);
  }

  private async requireThatItStarts(content: LivePluginContent): Promise<void> {
    try {
      // Starting is the whole test, so the trial is disposed at once. It also replaces the trial
      // somebody may have open.
      (await this.tryOut(content)).dispose();
    } catch (cause) {
      const message = "That version couldn’t start, so the current version was kept.";
      throw new PluginHostError("live.startup-failed", message, { cause });
    }
  }

  /** Runs the version that somebody has just chosen, unless the plug-in is off. */
  private async goOn(bundle: LivePluginBundle): Promise<void> {
    // By now the choice or the restored version is stored, and an error here doesn't undo it.
    const { controller } = this.ports;
    // A plug-in that is off stays off: the controller is only told to look at it again.
    if (!controller.find(bundle.pluginId)?.enabled) return controller.lookAt(bundle.pluginId);
    const { diagnostic } = await this.activate(bundle);
    if (diagnostic) throw new PluginHostError(diagnostic.code, diagnostic.message);
  }

  findChoice(pluginId: string): string | null {
    return this.ports.others.find(pluginId);
  }

  onChoiceChange(listener: () => void): () => void {
    return this.ports.others.onChange(listener);
  }

  readOther(pluginId: string): Promise<LivePluginBundle | null> {
    return this.ports.others.read(pluginId);
  }

  async choose(pluginId: string, choice: string, chosen: "here" | LivePluginBundle): Promise<void> {
    const { others } = this.ports;
    // Staying with the version here needs neither a trial nor a restart.
    if (chosen === "here") return others.choose(pluginId, choice, "here");
    // The same order as in `takeBack`: a version that fails its trial never becomes the choice.
    await this.requireThatItStarts(chosen);
    await others.choose(pluginId, choice, "other");
    await this.goOn(chosen);
  }

  /** The person has let it read them. That allows nobody else to hear of them. */
  private async mayKnowPrivateFiles(pluginId: string): Promise<boolean> {
    // Permissions of the plug-in and of its running snapshot are joined, so one that only the
    // running version still has counts too.
    const { permissions = [], activeSnapshot } = this.ports.controller.find(pluginId) ?? {};
    const mayRead = [...permissions, ...(activeSnapshot?.permissions ?? [])].includes("assets.read");
    return mayRead && (await ScopedVault.require().run((data) => data.findPrivateFiles())).size > 0;
  }

  async diagnosticsOf(pluginId: string): Promise<readonly LiveDiagnostic[]> {
    const { controller } = this.ports;
    const known = controller.getRuntimeDiagnostics(pluginId).map(({ phase, code, message }) => {
      return { stage: phase, code, message };
    });
    // Whoever writes the code has to know what it says.
    const said = controller.getThrownErrors(pluginId).map(({ phase, text }) => {
      return { stage: phase, code: "live.message", message: text };
    });
    // Only thrown texts lose their words; runtime diagnostics pass as they are.
    return [...known, ...((await this.mayKnowPrivateFiles(pluginId)) ? said.map(withoutWords) : said)];
  }
}

function withoutWords(diagnostic: LiveDiagnostic): LiveDiagnostic {
  const message =
    "Something went wrong in its code. What it says isn’t told, since it may read files of private notes. Try it out: it has none of these then.";
  return { ...diagnostic, message };
}
