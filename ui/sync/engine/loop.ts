import { applyRevision, settleHomeless } from "../apply/apply-revision";
import { MAX_IN_FLIGHT } from "../records/constants";
import { addressesOf, type OutboxAnswer } from "../safety/file-outbox";
import { takeAnswer } from "./answers";
import { giveName } from "./give-name";
import type { RevisionState, WaitingItem, WaitingRevision } from "./incoming-queue";
import type { EngineInternals } from "./internals";
import { observe } from "./observe";
import { type OutgoingStep, planOutgoing } from "./outgoing";
import { LineLostError } from "./questions";
import { settleAgreement } from "./resolve";
import { sealDeletion, sealMove, sealPut } from "./seal";
import { stepAside } from "./step-aside";

type Work = () => Promise<unknown>;

/** After a failure of this device's own storage. */
const PAUSE_MS = 5000;

/** Does what there is to do, one thing after the other: only one of them at a time changes what this device knows. */
export class EngineLoop {
  private readonly due = new Set<string>();
  private readonly answers: OutboxAnswer[] = [];
  private readonly asked: Work[] = [];
  private running: Promise<void> | null = null;
  private isStopped = false;
  private idle: (() => void)[] = [];

  constructor(private readonly engine: EngineInternals) {}

  look(paths: Iterable<string>): void {
    for (const path of paths) this.due.add(path);
    this.wake();
  }

  /** Does something that a person asked for, before anything else. */
  do<T>(work: () => Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      this.asked.push(() => work().then(resolve, reject));
      this.wake();
    });
  }

  answer(answer: OutboxAnswer): void {
    this.answers.push(answer);
    this.wake();
  }

  wake(): void {
    if (this.running || this.isStopped) return;
    this.running = this.run().finally(() => {
      this.running = null;
      for (const resolve of this.idle.splice(0)) resolve();
    });
  }

  /** Resolves once the work that is under way is done. No other begins. */
  async stop(): Promise<void> {
    this.isStopped = true;
    await this.running;
  }

  /** Once everything seen so far is with the server, waits for a person, or has no line to go over. */
  async settled(): Promise<void> {
    const { engine } = this;
    const isBusy = () => engine.line !== "none" && (engine.incoming.size > 0 || engine.manifest.outboxSize > 0);
    while (this.running || isBusy()) {
      if (this.running) await this.running;
      else await new Promise<void>((resolve) => this.idle.push(resolve));
    }
  }

  private async run(): Promise<void> {
    try {
      for (let work = this.next(); work && !this.isStopped; work = this.next()) {
        await work().catch((error: unknown) => {
          // Whatever wanted to know something asks again over the next line.
          if (!(error instanceof LineLostError)) throw error;
        });
      }
    } catch (error) {
      this.engine.options.onError(error);
      this.engine.setTimer(() => this.wake(), PAUSE_MS);
    }
  }

  private next(): Work | null {
    const { engine } = this;
    const asked = this.asked.shift();
    if (asked) return asked;
    const answer = this.answers.shift();
    if (answer) return () => takeAnswer(engine, answer);
    if (this.due.size > 0) return () => this.observe();
    const item = engine.incoming.next((revision) => this.stateOf(revision));
    if (item) return () => this.take(item);
    return this.nextAgreement() ?? (engine.line === "live" ? this.nextOutgoing() : null);
  }

  private async observe(): Promise<void> {
    const paths = [...this.due];
    this.due.clear();
    try {
      await observe(this.engine, paths);
    } catch (error) {
      for (const path of paths) this.due.add(path);
      throw error;
    }
  }

  // What comes in

  private stateOf({ received: { path }, file, opened }: WaitingRevision): RevisionState {
    const { manifest, missing, outbox } = this.engine;
    const files = [file, manifest.head(path)?.file, manifest.at(path)?.file].filter((other) => other != null);
    const outgoing = this.outgoingFor(path, files);
    const isReady =
      opened !== null &&
      !files.some((other) => missing.has(other)) &&
      !outgoing.some((other) => outbox.mayHaveArrived(other));
    return { concerns: [path, ...files], isReady };
  }

  /** Files whose entries in the outbox have to do with a path or with one of these files. */
  private outgoingFor(path: string, files: readonly string[]): string[] {
    return [...this.engine.manifest.outbox()]
      .filter((entry) => files.includes(entry.file) || addressesOf(entry).includes(path))
      .map(({ file }) => file);
  }

  private async take(item: WaitingItem): Promise<void> {
    const { engine } = this;
    if (item.kind === "revision") return this.takeRevision(item);
    engine.incoming.remove(item);
    if (item.kind === "page") {
      const { vaultId } = engine.options;
      await engine.options.send({ type: "file-sync-catch-up-ack", vaultId, catchUpId: item.catchUpId });
      return;
    }
    const files = item.missingLocal.flatMap((path) => {
      const entry = engine.manifest.get(engine.manifest.head(path)?.file ?? "");
      return entry ? [[entry.file, { ...entry, mustSend: true } as const] as const] : [];
    });
    if (files.length > 0) await engine.manifest.write({ files: new Map(files) });
    engine.line = "live";
    await engine.outbox.drain();
  }

  private async takeRevision(item: WaitingRevision): Promise<void> {
    const { engine } = this;
    const { opened, received } = item;
    if (opened?.kind !== "opened") {
      engine.incoming.remove(item);
      if (opened?.kind === "refused") engine.refuse(received, opened.problem);
      return;
    }
    const { path, meta } = opened.revision;
    const files = [meta.file, engine.manifest.head(path)?.file, engine.manifest.at(path)?.file];
    // What was sealed before this came is sealed anew after it.
    const outdated = this.outgoingFor(
      path,
      files.filter((file) => file != null),
    );
    if (outdated.length > 0) {
      await engine.manifest.write({ outbox: new Map(outdated.map((file) => [file, null])) });
    }
    const result = await applyRevision(engine, opened.revision);
    if (result.kind === "retry") return this.look(result.look);
    if (result.kind === "refused") engine.refuse(received, result.problem);
    engine.incoming.remove(item);
  }

  private nextAgreement(): Work | null {
    const { engine } = this;
    const { worklist, incoming, missing, manifest } = engine;
    for (const file of worklist.agreed) {
      if (incoming.concerns(null, file) || missing.has(file)) continue;
      return async () => {
        const result = await settleAgreement(engine, manifest.get(file)!);
        if (result.kind === "retry") this.look(result.look);
      };
    }
    return null;
  }

  // What goes out

  private nextOutgoing(): Work | null {
    const { engine } = this;
    const { manifest, worklist, incoming } = engine;
    if (manifest.outboxSize >= 2 * MAX_IN_FLIGHT) return null;
    const second = worklist.secondPlace();
    const entry = manifest.get(second?.file ?? "");
    if (second && entry && !manifest.outgoing(second.file) && !incoming.concerns(second.path, second.file)) {
      const { path } = second;
      const baseRevId = manifest.head(path)!.revId;
      return () => this.sent(sealDeletion(engine, { entry, path, baseRevId, movedTo: entry.serverPath! }));
    }
    for (const file of worklist.dirty) {
      const step = planOutgoing(engine, manifest.get(file)!);
      if (step.kind !== "wait") return () => this.send(step);
    }
    for (const file of worklist.homeless) {
      if (incoming.concerns(null, file) || manifest.outgoing(file) || engine.missing.has(file)) continue;
      return async () => {
        const result = await settleHomeless(engine, manifest.get(file)!);
        if (result.kind === "retry") this.look(result.look);
      };
    }
    for (const file of worklist.renamable) {
      if (!incoming.concerns(null, file) && !manifest.outgoing(file)) return () => giveName(engine, file);
    }
    return null;
  }

  private async send(step: Exclude<OutgoingStep, { kind: "wait" }>): Promise<void> {
    const { engine } = this;
    switch (step.kind) {
      case "put":
        if (await sealPut(engine, step)) return this.sent();
        return this.look([step.entry.path!]);
      case "delete":
        return this.sent(sealDeletion(engine, step));
      case "move":
        return this.sent(sealMove(engine, step));
      case "step-aside":
        return stepAside(engine, step);
    }
  }

  private async sent(sealing?: Promise<void>): Promise<void> {
    await sealing;
    // Sending takes as long as the line does.
    this.engine.outbox.drain().catch((error: unknown) => this.engine.options.onError(error));
  }
}
