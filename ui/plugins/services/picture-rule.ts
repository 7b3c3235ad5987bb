import { atOnce, inSlices } from "../../../shared/slices";
import { pluginError } from "./errors";
import { networkSessionOf } from "./network/network-service";
import type { ServiceContext } from "./service-context";
import { type NoteWords, newWebPicturesIn, webPicturesIn } from "./web-pictures";

/** Refuses words for a note. `before` are those in whose place they come. */
export interface CheckWords {
  /** For properties and titles. */
  short(words: NoteWords, before?: NoteWords): void;
  /** A text may hold so many pictures that the window must go on meanwhile. */
  text(words: NoteWords, before?: NoteWords): Promise<void>;
}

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
  async learn(words: NoteWords): Promise<void> {
    if (this.isCaged) await inSlices(collect(words, this.known));
  }

  /** As the plug-in's connections are approved now. */
  async prepare(): Promise<CheckWords> {
    if (!this.isCaged) return { short() {}, async text() {} };
    const origins = await this.approvedOrigins();
    return {
      short: (words, before) => atOnce(this.check(origins, words, before)),
      text: (words, before) => inSlices(this.check(origins, words, before)),
    };
  }

  private *check(origins: ReadonlySet<string>, words: NoteWords, before: NoteWords = {}): Generator<void, void, void> {
    const isExpected = (address: string) => this.known.has(address) || origins.has(originOf(address));
    for (const address of newWebPicturesIn(words, before, isExpected)) {
      if (address !== null) throw pluginError("picture-denied");
      yield;
    }
  }

  private async approvedOrigins(): Promise<ReadonlySet<string>> {
    const { activation, approvals } = this.context;
    if (!activation.plugin.permissions.includes("network.request")) return new Set();
    const connections = await approvals.inspectAll(networkSessionOf(this.context));
    return new Set(connections.flatMap(({ approved, origin }) => (approved && origin ? [origin] : [])));
  }
}

function* collect(words: NoteWords, addresses: Set<string>): Generator<void, void, void> {
  for (const address of webPicturesIn(words)) {
    addresses.add(address);
    yield;
  }
}

/** Only of an address that everybody reads alike: an escape could hide where it leads. */
function originOf(address: string): string {
  return /^https:\/\/[a-z\d.-]+(?::\d+)?(?=[/?#]|$)/i.exec(address)?.[0].toLowerCase() ?? "";
}
