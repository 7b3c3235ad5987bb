import { ROOT } from "../../server/test-shares";
import { createShareFileCodec } from "../../ui/sync/share/file-codec";
import { ShareEndpoint } from "../../ui/sync/share/share-endpoint";
import { handwriting } from "./create-engine";
import type { EnginePorts, ModelEngine, ModelSync } from "./engine";
import { ShareServer } from "./servers";

const SHARE_KEY = new Uint8Array(32).fill(9);

/** Longer notes go beside the line, and with them most pictures. */
const MAX_INLINE_CONTENT_LENGTH = 120;

/** A vault that lies in a shared folder as a whole, for the same people. */
export class ModelShareEngine implements ModelEngine {
  private endpoint: ShareEndpoint | null = null;
  private readonly opened: Promise<ShareEndpoint>;

  constructor(ports: EnginePorts) {
    this.opened = this.open(ports);
  }

  look(paths: readonly string[]): void {
    void this.opened.then((endpoint) => endpoint.look(paths));
  }

  async buildSubscribe() {
    return [await (await this.opened).buildSubscribe("token")];
  }

  conflicts: ModelEngine["conflicts"] = () => this.endpoint?.progress().conflicts ?? [];

  resolveConflict: ModelEngine["resolveConflict"] = async (request) => (await this.opened).resolveConflict(request);

  setConnected(isConnected: boolean): void {
    this.endpoint?.setConnected(isConnected);
  }

  handleServerMessage: ModelEngine["handleServerMessage"] = (frame) => this.endpoint?.receive(frame as never);

  private async open(ports: EnginePorts): Promise<ShareEndpoint> {
    const codec = await createShareFileCodec(SHARE_KEY, { randomBytes: ports.randomBytes });
    this.endpoint = new ShareEndpoint({
      ...ports,
      ...{ handwriting, codec, shareSpaceId: ports.vaultId, keyGeneration: 1, stateScope: "share", role: "editor" },
      roots: [{ rootScopeId: ROOT, folder: () => "" }],
      admit: async () => {},
      maxInlineContentLength: MAX_INLINE_CONTENT_LENGTH,
    });
    return this.endpoint;
  }
}

export const shareSync: ModelSync = {
  createServer: () => new ShareServer(),
  createEngine: (ports) => new ModelShareEngine(ports),
};
