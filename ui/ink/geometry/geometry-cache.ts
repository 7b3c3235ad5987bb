/*
 * Keeps built stroke shapes within a limit of bytes and a limit of entries, dropping the least
 * recently used first. get finds a shape by the identity of its stroke and style objects, or
 * builds it and lets keep make room for it. The lookup map, the set of used entries and the byte
 * total describe the same entries and must change together.
 */
import { INK_LIMITS } from "../../records/ink/constants";
import { InkFormatError } from "../../records/ink/errors";
import { areAcceptedInkPoints } from "../../records/ink/points";
import type { InkStroke, InkStyle } from "../../records/ink/types";
import type { InkGeometryCache, InkStrokeGeometry } from "../contracts/geometry";
import { buildStrokeGeometry } from "./stroke-geometry";

/** What all surfaces share. */
export const INK_GEOMETRY_CACHE_BYTES = 32 * 1024 * 1024;

/** Keeps the shapes of strokes that were drawn last. */
export function createInkGeometryCache(
  options: { readonly maxBytes?: number; readonly maxEntries?: number } = {},
): InkGeometryCache {
  const { maxBytes = INK_GEOMETRY_CACHE_BYTES, maxEntries = INK_LIMITS.strokes } = options;
  // A caller may lower a limit, even to 0, but not raise it above the default.
  const isBudget = (value: number, limit: number) => Number.isInteger(value) && value >= 0 && value <= limit;
  if (!isBudget(maxBytes, INK_GEOMETRY_CACHE_BYTES) || !isBudget(maxEntries, INK_LIMITS.strokes)) {
    throw new InkFormatError("invalid-geometry", "Invalid geometry cache budget");
  }
  return new GeometryCache(maxBytes, maxEntries);
}

interface Entry {
  readonly stroke: InkStroke;
  readonly style: InkStyle;
  readonly geometry: InkStrokeGeometry;
}

class GeometryCache implements InkGeometryCache {
  /** The same entries twice: to find one, and in the order of their use. */
  private byStroke = new WeakMap<InkStroke, Map<InkStyle, Entry>>();
  /**
   * A set runs in the order of insertion, so its first entry is the one unused for longest.
   */
  private readonly used = new Set<Entry>();
  private reservedBytes = 0;

  constructor(
    private readonly maxBytes: number,
    private readonly maxEntries: number,
  ) {}

  get(stroke: InkStroke, style: InkStyle): InkStrokeGeometry {
    const known = this.byStroke.get(stroke)?.get(style);
    if (known) {
      // Removing and adding again moves the entry to the end, as the newest.
      this.used.delete(known);
      this.used.add(known);
      return known.geometry;
    }
    const geometry = buildStrokeGeometry(stroke, style);
    // Only what never changes may be kept.
    const isKept =
      this.maxEntries > 0 && geometry.reservedBytes <= this.maxBytes && areAcceptedInkPoints(stroke.points);
    // A shape larger than the whole budget is returned without being kept, as it would push out
    // everything and still not fit.
    if (isKept) this.keep({ stroke, style, geometry });
    return geometry;
  }

  clear(): void {
    this.byStroke = new WeakMap();
    this.used.clear();
    this.reservedBytes = 0;
  }

  stats() {
    const { reservedBytes, maxBytes, maxEntries } = this;
    return { entries: this.used.size, reservedBytes, maxBytes, maxEntries };
  }

  private keep(entry: Entry): void {
    const { reservedBytes } = entry.geometry;
    // With 100 bytes allowed, 90 in use and 30 to come, the oldest go until at most 70 remain.
    // Deleting from a set while running through it is well defined.
    for (const oldest of this.used) {
      if (this.used.size < this.maxEntries && this.reservedBytes + reservedBytes <= this.maxBytes) break;
      this.used.delete(oldest);
      this.byStroke.get(oldest.stroke)?.delete(oldest.style);
      this.reservedBytes -= oldest.geometry.reservedBytes;
    }
    const styles = this.byStroke.get(entry.stroke) ?? new Map<InkStyle, Entry>();
    this.byStroke.set(entry.stroke, styles.set(entry.style, entry));
    this.used.add(entry);
    this.reservedBytes += reservedBytes;
  }
}
