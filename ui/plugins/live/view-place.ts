import type { EnteredForm } from "./form";

/** What stands in a place at the moment. */
interface Tenant {
  /** Takes what was entered into the forms of the one before, by the forms' ids. */
  inherit(forms: EnteredForms): void;
}

export type EnteredForms = ReadonlyMap<string, EnteredForm>;

const places = new WeakMap<object, Map<string, ViewPlaceMemory>>();

/**
 * Remembers what somebody has entered where a view stands, while versions of its plug-in follow each other there: a new
 * one is drawn beside the old one, or after it has gone.
 */
export class ViewPlaceMemory {
  private tenant: Tenant | null = null;
  private left: EnteredForms = new Map();

  /** Of a view in an element that stays when its plug-in changes. */
  static of(element: object, viewName: string): ViewPlaceMemory {
    const views = places.get(element) ?? new Map<string, ViewPlaceMemory>();
    places.set(element, views);
    const memory = views.get(viewName) ?? new ViewPlaceMemory();
    views.set(viewName, memory);
    return memory;
  }

  enter(tenant: Tenant): void {
    this.tenant = tenant;
    const { left } = this;
    this.left = new Map();
    tenant.inherit(left);
  }

  leave(tenant: Tenant, forms: EnteredForms): void {
    if (this.tenant && this.tenant !== tenant) this.tenant.inherit(forms);
    else {
      this.tenant = null;
      this.left = forms;
    }
  }
}
