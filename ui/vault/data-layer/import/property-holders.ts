import { alikeScalars } from "../../../import/tables/values";
import type { ScalarValue } from "../../index/property-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";

/** Finds the files whose property holds a value. */
export class PropertyHolders {
  constructor(private readonly data: DataLayerInternals) {}

  /** At most `limit` of them. Nobody who asks needs more than to know that there are too many. */
  find(property: string, value: ScalarValue, limit: number): readonly NoteMeta[] {
    const found: NoteMeta[] = [];
    for (const form of formsOf(value)) {
      if (found.length >= limit) break;
      this.data.index.visitScalarPropertyBucket(property, form, 0, (meta) => {
        if (this.data.getFile(meta.id)) found.push(meta);
        return found.length < limit;
      });
    }
    return found;
  }
}

/** Some programs write an accent as a sign of its own, and a text of digits as a number. */
function formsOf(value: ScalarValue): Iterable<ScalarValue> {
  const accented = (form: ScalarValue) =>
    typeof form === "string" ? [form, form.normalize("NFC"), form.normalize("NFD")] : [form];
  return new Set(alikeScalars(value).flatMap<ScalarValue>(accented));
}
