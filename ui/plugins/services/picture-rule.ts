import { pluginError } from "./errors";
import { networkSessionOf } from "./network/network-service";
import type { ServiceContext } from "./service-context";
import { type NoteWords, newWebPicturesIn, webPicturesIn } from "./web-pictures";

/** Refuses words for a note. `before` are those in whose place they come. */
export type CheckWords = (words: NoteWords, before?: NoteWords) => void;

/**
 * Keeps what runs in a cage from sending words away by a note: the address of a picture can hold them, and loads as
 * soon as somebody looks. So such a plug-in writes only pictures of the web that were in a note already, and those of
 * sites that it may ask anyway.
 */
export class PictureRule {
  private readonly known = new Set<string>();
  private readonly isCaged: boolean;

  constructor(private readonly context: ServiceContext) {
    this.isCaged = context.activation.plugin.runtime !== "native";
  }

  /** What the plug-in has read in one note, it may carry to another. */
  learn(words: NoteWords): void {
    if (this.isCaged) for (const address of webPicturesIn(words)) this.known.add(address);
  }

  /** As the plug-in's connections are approved now. */
  async prepare(): Promise<CheckWords> {
    if (!this.isCaged) return () => {};
    const origins = await this.approvedOrigins();
    return (words, before = {}) => {
      const isExpected = (address: string) => this.known.has(address) || origins.has(originOf(address));
      for (const _ of newWebPicturesIn(words, before, isExpected)) throw pluginError("picture-denied");
    };
  }

  private async approvedOrigins(): Promise<ReadonlySet<string>> {
    const { activation, approvals } = this.context;
    if (!activation.plugin.permissions.includes("network.request")) return new Set();
    const connections = await approvals.inspectAll(networkSessionOf(this.context));
    return new Set(connections.flatMap(({ approved, origin }) => (approved && origin ? [origin] : [])));
  }
}

/** Only of an address that everybody reads alike: an escape could hide where it leads. */
function originOf(address: string): string {
  return /^https:\/\/[a-z\d.-]+(?::\d+)?(?=[/?#]|$)/i.exec(address)?.[0].toLowerCase() ?? "";
}
