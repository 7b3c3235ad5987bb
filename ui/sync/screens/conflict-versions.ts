import { fileNameOf } from "../../../shared/fs/paths";
import { harmlessPicture } from "../../../shared/pictures/harmless-picture";
import { decodeUtf8 } from "../../note/text/decode-utf8";
import { formatHistoryTime } from "../../note-actions/history-text";
import { buildElement } from "../../shell/kit/build-element";
import { formatSize } from "../../shell/kit/format-size";
import { assetMimeTypeForPath } from "../../vault/fs/admission";
import { parseLockedNoteFile } from "../../vault/locked/records/locked-note-file";
import { looksBinary } from "../../viewers/decode-text";
import type { ReviewedVersion } from "../records/conflict-review";
import { compareTexts, MAX_SHOWN, type TextPiece } from "./compare-texts";
import { hint } from "./view-parts";

interface Side {
  readonly name: string;
  readonly origin: string;
  readonly version: ReviewedVersion;
}

/** Both versions of a file beside each other: pictures as they are, of texts what differs, and of all else the facts. */
export async function compareVersions(
  path: string,
  local: ReviewedVersion,
  incoming: ReviewedVersion,
): Promise<readonly HTMLElement[]> {
  const sides: readonly Side[] = [
    { name: "Local", origin: "this device", version: local },
    { name: "Incoming", origin: "another device", version: incoming },
  ];
  const heads = beside(sides.map(headOf));
  const type = assetMimeTypeForPath(path) ?? "";
  if (type.startsWith("image/")) {
    const pictures = sides.map(async (side) => {
      const { content } = side.version;
      return content.availability === "available" ? showPicture(path, side, content.bytes, type) : null;
    });
    return [heads, beside(await Promise.all(pictures))];
  }
  const [ours, theirs] = [textOf(local), textOf(incoming)];
  if (ours === null || theirs === null) {
    // A file that only one side still has is shown as it is.
    const isDeleted = sides.some(({ version }) => version.content.availability === "absent");
    const whole = [ours, theirs].map((text, index) =>
      text ? showText([{ text: text.slice(0, MAX_SHOWN), differs: false }], sides[index]!.name) : null,
    );
    return isDeleted && whole.some(Boolean) ? [heads, beside(whole)] : [heads];
  }
  const { differences, isCut } = compareTexts(ours, theirs);
  return [
    heads,
    ...differences.flatMap(({ lines, ...pieces }) => [
      hint(`Local line ${lines[0]} / Incoming line ${lines[1]}`),
      beside([showText(pieces.ours, "Local"), showText(pieces.theirs, "Incoming")]),
    ]),
    ...(isCut
      ? [
          hint(
            "This preview is limited to keep the app responsive. Choose Reconcile later if you need to inspect more before deciding.",
          ),
        ]
      : []),
  ];
}

function beside(cells: readonly (HTMLElement | null)[]): HTMLElement {
  return buildElement(
    "div",
    { class: "conflict-versions" },
    cells.map((cell) => cell ?? buildElement("span")),
  );
}

function headOf({ name, origin, version: { content, time } }: Side): HTMLElement {
  const size = content.availability === "available" ? content.bytes.length : null;
  const length = content.availability === "unavailable" ? content.byteLength : size;
  const facts =
    content.availability === "absent"
      ? [`Deleted on ${origin}`]
      : [
          `From ${origin}`,
          time !== null && formatHistoryTime(new Date(time).toISOString()),
          length !== null && formatSize(length),
        ];
  return buildElement(
    "div",
    null,
    buildElement("h3", { text: name }),
    buildElement("p", { class: "settings-hint", text: facts.filter(Boolean).join(" · ") }),
  );
}

async function showPicture(path: string, { name }: Side, bytes: Uint8Array, type: string): Promise<HTMLElement> {
  const address = URL.createObjectURL(await harmlessPicture(bytes, type));
  const letGo = () => URL.revokeObjectURL(address);
  return buildElement("img", {
    class: "conflict-picture",
    alt: `${name}: ${fileNameOf(path)}`,
    src: address,
    onLoad: letGo,
    onError: letGo,
  });
}

/** Null for no file, and for what people can't read. */
function textOf({ content }: ReviewedVersion): string | null {
  if (content.availability !== "available" || looksBinary(content.bytes)) return null;
  const text = decodeUtf8(content.bytes);
  return text == null || parseLockedNoteFile(text) ? null : text;
}

function showText(pieces: readonly TextPiece[], name: string): HTMLElement {
  return buildElement(
    "pre",
    { class: "conflict-text", tabindex: "0", role: "group", "aria-label": name },
    pieces.map(({ text, differs }) => (differs ? buildElement("mark", { text }) : text)),
  );
}
