/*
 * Draws a banner image above a note and lets a person choose, move, resize or remove it. The
 * note's properties are what counts: changes go out through the ports, and render draws again from
 * what getFrontmatter then says. An image's address comes later than it is asked for, so looks are
 * numbered and late answers dropped. While a reposition runs, it draws its own provisional place
 * and render stands still; its end hands the drawing back.
 */
import { messageOf } from "../../../shared/error-message";
import { whenVaultChanges } from "../../editor/live-preview/vault-changes";
import { ReferencePicker } from "../../editor/properties/reference-picker";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { showToast } from "../../kit/toast";
import { linkedFileOf } from "../../note/links/wikilinks";
import type { FrontmatterValue } from "../../note/text/records";
import { BANNER_KEY } from "../../note/types/builtins";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { BANNER_HEIGHT_DEFAULT } from "../../vault/settings/limits";
import { uploadImageAsset } from "../image-asset-upload";
import { type BannerPlace, clampedHeight, repositionBanner } from "./reposition";
import "./note-banner.css";

/** The properties by which a note keeps its banner. */
const BANNER_KEYS = { image: BANNER_KEY, position: "bannerPosition", height: "bannerHeight" } as const;

type Values = Readonly<Record<string, unknown>>;

export interface NoteBannerPorts {
  readonly el: HTMLElement;
  readonly noteId: string;
  getFrontmatter(): Values;
  /** Hears of each change to the note's properties. */
  onFrontmatterChange(listener: () => void): () => void;
  readonly vault: VaultDataLayer;
  isReadOnly(): boolean;
  onReadOnlyChange(listener: () => void): () => void;
  /** Undefined takes the property away. */
  write(key: string, value: FrontmatterValue | undefined): Promise<void>;
  /** An address that the window can show, or null when the vault has no such image. */
  getAssetUrl(reference: string): Promise<string | null>;
}

export interface NoteBanner {
  hasBanner(): boolean;
  /** Lets the person choose an image. False where the note can't be changed. */
  addOrChange(): boolean;
  destroy(): void;
}

/** A wide image at the top of a note. */
export function createNoteBanner(ports: NoteBannerPorts): NoteBanner {
  return new Banner(ports);
}

class Banner implements NoteBanner {
  private readonly image = buildElement("img", { class: "note-banner-image", alt: "", draggable: "false" });
  private readonly missing = buildElement("p", {
    class: "note-banner-missing",
    text: "The banner image is not in the vault any more.",
  });
  private readonly heightHandle = buildElement("div", { class: "note-banner-height-handle", hidden: true });
  private readonly hint = buildElement("p", {
    class: "note-banner-hint",
    role: "status",
    hidden: true,
    text: "Drag the image, or its lower edge for the height. Enter keeps it, Escape doesn't.",
  });
  private readonly actions: HTMLElement;
  private readonly done: HTMLElement;
  private readonly frame: HTMLElement;
  private readonly pickerHost = buildElement("div", { class: "note-banner-picker", hidden: true });
  private readonly root: HTMLElement;
  /**
   * What the subscriptions gave back to end them; destroy calls each one.
   */
  private readonly endings: (() => void)[];
  private picker: ReferencePicker | null = null;
  /**
   * The reference that was last looked up. render compares with it, so a change to some other
   * property starts no new look.
   */
  private shownReference: string | null = null;
  /** Counts the looks for images. The answer to an earlier one is dropped. */
  private resolution = 0;
  /**
   * Set only while a reposition runs, and so also the sign by which render and show know of it.
   */
  private endReposition: ((keep: boolean) => void) | null = null;
  private isDestroyed = false;

  constructor(private readonly ports: NoteBannerPorts) {
    const action = (label: string, onClick: () => unknown, kind = "") => {
      const button = createButton({ label, small: true, onClick });
      button.classList.add("note-banner-action", ...(kind ? [`note-banner-action--${kind}`] : []));
      return button;
    };
    this.done = action("Done", () => this.endReposition?.(true), "done");
    this.actions = buildElement(
      "div",
      { class: "note-banner-actions" },
      action("Change", () => this.addOrChange()),
      action("Reposition", () => this.reposition()),
      action("Remove", () => this.chooseImage("")),
      this.done,
    );
    this.frame = buildElement(
      "div",
      { class: "note-banner-frame" },
      this.image,
      this.missing,
      this.hint,
      this.actions,
      this.heightHandle,
    );
    this.root = buildElement("div", { class: "note-banner", hidden: true }, this.frame, this.pickerHost);
    ports.el.append(this.root);
    const render = () => this.render();
    // A change in the vault goes straight to findImage: the reference is still the same, so render
    // would return before looking.
    this.endings = [
      ports.onFrontmatterChange(render),
      ports.onReadOnlyChange(render),
      // The file may come later, by sync, or another program may change it.
      whenVaultChanges(ports.vault, () => this.findImage()),
    ];
    // An address may be found and its image still fail to load; that counts as missing too.
    this.image.addEventListener("error", () => this.root.classList.add("note-banner--missing"));
    this.render();
  }

  /**
   * True as soon as the note names an image, even if the vault doesn't have it.
   */
  hasBanner(): boolean {
    return this.reference() !== null;
  }

  addOrChange(): boolean {
    if (this.isDestroyed || this.ports.isReadOnly()) return false;
    // A second call replaces the open picker, so there are never two.
    this.closePicker();
    const picker = new ReferencePicker({
      vault: this.ports.vault,
      kind: "image",
      value: this.reference() ?? "",
      ariaLabel: "Banner image",
      autoOpen: true,
      cancelOnDismiss: true,
      onChange: (value) => {
        this.closePicker();
        void this.chooseImage(value);
      },
      onCancel: () => this.closePicker(),
      onUpload: async (file) => {
        const uploaded = await uploadImageAsset(this.ports.vault, file, {
          noteId: this.ports.noteId,
          heading: "Save banner image",
          subtitle: "Choose a name for this image. It will be saved to your vault and used as the banner.",
        });
        // Undefined is passed on when the upload gave no file.
        return uploaded?.value;
      },
    });
    this.picker = picker;
    this.pickerHost.replaceChildren(picker.el);
    this.pickerHost.hidden = false;
    // The host has to be visible before this: in a note without a banner, render shows the root
    // only while the picker's host is shown. Scrolling needs that too.
    this.render();
    // Who asks for it in the middle of a long note sees where it comes.
    this.pickerHost.scrollIntoView({ block: "nearest" });
    return true;
  }

  destroy(): void {
    if (this.isDestroyed) return;
    // Ended without keeping, so nothing is written. It also takes the reposition's key listener
    // off the document and gives the focus back.
    this.endReposition?.(false);
    this.isDestroyed = true;
    // The flag is set by now, so the render within closePicker does nothing.
    this.closePicker();
    for (const end of this.endings) end();
    this.root.remove();
  }

  private chooseImage(reference: string): Promise<void> {
    if (reference) return this.save({ [BANNER_KEYS.image]: reference });
    // Without an image, nothing of the banner stays in the note.
    const values = this.ports.getFrontmatter();
    // Only the properties that the note has are taken away. With banner and bannerHeight set, two
    // writes go out and bannerPosition is left alone.
    const present = Object.values(BANNER_KEYS).filter((key) => values[key] !== undefined);
    return this.save(Object.fromEntries(present.map((key) => [key, undefined])));
  }

  private closePicker(): void {
    const { picker } = this;
    if (!picker) return;
    // Cleared before destroy, so that a call back into closePicker from there would find nothing
    // to do.
    this.picker = null;
    picker.destroy();
    this.pickerHost.replaceChildren();
    this.pickerHost.hidden = true;
    this.render();
  }

  private reference(): string | null {
    const value = this.ports.getFrontmatter()[BANNER_KEYS.image];
    // Blank text and values that are no text count as no banner. The value is given as written,
    // without trimming.
    return typeof value === "string" && value.trim() !== "" ? value : null;
  }

  /**
   * Properties are written by hand as well, so each value is made to fit: a position of "30"
   * becomes 30, 140 becomes 100, and "abc" becomes 50. A height that is no number becomes the
   * default, and the others are rounded and kept within the limits.
   */
  private place(): BannerPlace {
    const values = this.ports.getFrontmatter();
    const position = Number(values[BANNER_KEYS.position] ?? 50);
    const height = Number(values[BANNER_KEYS.height] ?? this.defaultHeight());
    return {
      position: Number.isFinite(position) ? Math.min(100, Math.max(0, position)) : 50,
      height: clampedHeight(Number.isFinite(height) ? height : BANNER_HEIGHT_DEFAULT),
    };
  }

  /** As the settings say. */
  private defaultHeight(): number {
    const height = getComputedStyle(document.documentElement).getPropertyValue("--note-banner-default-height");
    // parseFloat drops the unit, so 240px gives 240. What is no number, and zero, give way to the
    // fixed default.
    return Number.parseFloat(height) || BANNER_HEIGHT_DEFAULT;
  }

  private render(): void {
    // Drawing the saved place during a reposition would undo what the person is dragging.
    if (this.isDestroyed || this.endReposition) return;
    const reference = this.reference();
    this.actions.hidden = this.ports.isReadOnly();
    this.root.classList.toggle("note-banner--empty", reference === null);
    // The root is also shown without an image while the picker is open, since the picker stands
    // inside it.
    this.root.hidden = reference === null && this.pickerHost.hidden;
    // Asking for the settings' height holds up the opening of a note, and most notes have no banner.
    if (!this.root.hidden) this.show(this.place());
    if (reference === this.shownReference) return;
    this.shownReference = reference;
    this.root.classList.remove("note-banner--missing");
    if (reference === null) this.image.removeAttribute("src");
    // Called for null as well: it raises the count, so that an answer still on its way for the
    // former image is dropped.
    this.findImage();
  }

  private findImage(): void {
    const { image, ports, root, shownReference } = this;
    const resolution = ++this.resolution;
    if (shownReference === null) return;
    // A look that fails is treated like one that finds nothing.
    void ports
      .getAssetUrl(linkedFileOf(shownReference))
      .catch(() => null)
      .then((url) => {
        // If look 1 is still open when look 2 starts, the count is 2, and the answer to look 1 is
        // ignored.
        const isCurrent = !this.isDestroyed && resolution === this.resolution;
        // One that couldn't be shown stays so until its file is another.
        if (!isCurrent || (url !== null && url === image.src)) return;
        if (url) image.src = url;
        root.classList.toggle("note-banner--missing", !url);
      });
  }

  private show({ position, height }: BannerPlace): void {
    // Without a height of its own, the banner follows the settings.
    const hasHeight = this.endReposition !== null || this.ports.getFrontmatter()[BANNER_KEYS.height] !== undefined;
    this.root.style.setProperty("--note-banner-y", `${position}%`);
    if (hasHeight) this.root.style.setProperty("--note-banner-height", `${height}px`);
    else this.root.style.removeProperty("--note-banner-height");
  }

  private reposition(): void {
    // A second reposition would leave the first one's listeners without anyone to end them.
    if (this.isDestroyed || this.endReposition || !this.hasBanner() || this.ports.isReadOnly()) return;
    const start = this.place();
    const { done, frame, image, heightHandle, hint, root } = this;
    const setOn = (on: boolean) => {
      root.classList.toggle("note-banner--repositioning", on);
      heightHandle.hidden = hint.hidden = !on;
    };
    // Remembered before the focus moves to Done, to be given back at the end.
    const before = document.activeElement;
    setOn(true);
    // The keys are for the banner now, also those of whoever was writing.
    done.focus({ preventScroll: true });
    this.endReposition = repositionBanner({
      frame,
      image,
      heightHandle,
      start,
      show: (place) => this.show(place),
      onEnd: (place) => {
        // Cleared first, as render does nothing while it is set, and show would go on setting a
        // fixed height.
        this.endReposition = null;
        // Asked before the look changes. If the person has put the focus elsewhere meanwhile, it
        // stays there.
        const isHere = document.activeElement === done;
        setOn(false);
        if (isHere && before instanceof HTMLElement) before.focus({ preventScroll: true });
        // Only what differs from the start is written. From position 50 and height 300 to 50 and
        // 340, just bannerHeight is written.
        const changes = {
          ...(place && place.position !== start.position && { [BANNER_KEYS.position]: place.position }),
          ...(place && place.height !== start.height && { [BANNER_KEYS.height]: place.height }),
        };
        if (place && Object.keys(changes).length > 0) {
          // The note has its old values until the writes are done, so the new place is drawn from
          // here.
          this.show(place);
          void this.save(changes);
        } else this.render();
      },
    });
  }

  /** Writes what was changed. What can't be written is shown as it was. */
  private async save(changes: Readonly<Record<string, FrontmatterValue | undefined>>): Promise<void> {
    try {
      // The writes run side by side, so one may succeed where another fails. The render below then
      // shows what the note really holds.
      await Promise.all(Object.entries(changes).map(([key, value]) => this.ports.write(key, value)));
    } catch (error) {
      showToast({ message: `The banner could not be saved. ${messageOf(error)}` });
    }
    this.render();
  }
}
