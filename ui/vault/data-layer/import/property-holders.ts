import { type ScalarValue, scalarPropertyOf } from "../../index/property-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";

/** Finds the notes, and the files without an id, whose property holds a value. */
export class PropertyHolders {
  private bare: {
    readonly files: unknown;
    readonly property: string;
    readonly byValue: Map<ScalarValue, NoteMeta[]>;
  } | null = null;

  constructor(private readonly data: DataLayerInternals) {}

  /** At most `limit` of them. Nobody who asks needs more than to know that there are too many. */
  find(property: string, value: ScalarValue, limit: number): readonly NoteMeta[] {
    const found: NoteMeta[] = [];
    for (const form of formsOf(value)) {
      this.data.index.visitScalarPropertyBucket(property, form, 0, (meta) => {
        if (this.data.getDerivedReadableMetaById(meta.id)) found.push(meta);
        return found.length < limit;
      });
      found.push(...(this.bareFilesBy(property).get(form) ?? []));
    }
    return found.slice(0, limit);
  }

  private bareFilesBy(property: string): ReadonlyMap<ScalarValue, readonly NoteMeta[]> {
    const files = this.data.listBare();
    if (this.bare?.files === files && this.bare.property === property) return this.bare.byValue;
    const byValue = new Map<ScalarValue, NoteMeta[]>();
    for (const file of files) {
      const value = file.private ? null : scalarPropertyOf(file, property);
      if (value === null) continue;
      const others = byValue.get(value);
      if (others) others.push(file);
      else byValue.set(value, [file]);
    }
    this.bare = { files, property, byValue };
    return byValue;
  }
}

/** Some programs write an accent as a sign of its own. */
function formsOf(value: ScalarValue): Iterable<ScalarValue> {
  return typeof value === "string" ? new Set([value, value.normalize("NFC"), value.normalize("NFD")]) : [value];
}
