import { asPlainObject, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { WriteQueues } from "../../../shared/write-queues";
import { BUILTIN_CONFIGS_KEY, BUILTIN_PROPERTY_FIELDS, isBuiltinProperty } from "../types/builtins";
import { normalizeBuiltinPropertyConfig } from "./builtin-config";
import { isConfigurableBuiltin } from "./capabilities";
import { withoutFalseColors } from "./color";
import type { BuiltinPropertyConfig, ListOption, PropertyDefinition, PropertyDefinitions } from "./definition";
import { propertyKindOf } from "./kinds";
import { listOptionsOf } from "./list-options";
import { copyPlain, deepFreeze, emptyRecord, ownValue, recordFrom } from "./plain-data";
import { validatePropertyDefinition } from "./property-keys";

/** The property definitions file, as the data layer of the open vault offers it. */
export interface PropertyDefinitionData {
  /** The whole file as a fresh map. A file that can't be read fails the call. */
  getPropertyDefs(): Promise<unknown>;
  /**
   * Changes the map while nobody else writes the file, and gives what it is then. `change` says whether it did anything.
   * It gets another map when another program has written the file meanwhile.
   */
  changePropertyDefs(change: (map: PlainObject) => boolean): Promise<PlainObject>;
  /** Adds the definitions whose keys are free. */
  registerPropertyDefs(map: PropertyDefinitions): Promise<readonly string[]>;
}

export interface PropertyFieldListing {
  readonly key: string;
  readonly type: string;
  readonly label: string;
  readonly builtin: boolean;
  readonly configurable: boolean;
}

/**
 * The vault's property definitions: a copy for rendering, and the road on which each change goes to the file.
 * A change reads the file, alters its own part and writes the rest back, so that overlapping changes all last.
 */
export class PropertyDefinitionStore {
  private definitions: PropertyDefinitions = NO_DEFINITIONS;
  private configs: Readonly<Record<string, BuiltinPropertyConfig>> = NO_DEFINITIONS;
  private revision = 0;
  private isFresh = false;
  private running: Promise<PropertyDefinitions> | null = null;
  /** Moves on whenever what a running load will bring is no longer wanted. */
  private epoch = 0;
  /** Moves on when another vault opens, whose copy a late change must not touch. */
  private vault = 0;
  /** Changes of this store, each with what the copy takes over of it. */
  private readonly changes = new WriteQueues();

  constructor(private readonly data: PropertyDefinitionData) {}

  /** The definitions, read from the file unless the copy is known to be current. */
  loadDefs(): Promise<PropertyDefinitions> {
    if (this.isFresh) return Promise.resolve(this.definitions);
    if (this.running) return this.running;
    const { epoch, vault } = this;
    const load = this.data
      .getPropertyDefs()
      .then((read) => {
        // Overtaken by a change or by another vault: what was read leaves no trace here.
        if (this.epoch !== epoch) return this.vault === vault ? this.loadDefs() : NO_DEFINITIONS;
        this.adopt(readable(read));
        return this.definitions;
      })
      .finally(() => {
        if (this.running === load) this.running = null;
      });
    this.running = load;
    return load;
  }

  /**
   * Makes the next load read the file again. Until then the old definitions still show, unless `forget` drops
   * them: they are another vault's.
   */
  invalidateDefsCache(forget = false): void {
    this.epoch += 1;
    this.isFresh = false;
    this.running = null;
    if (forget) {
      this.vault += 1;
      this.definitions = NO_DEFINITIONS;
      this.configs = NO_DEFINITIONS;
    }
  }

  /** Waits until the copy holds the changes that are on their way to the file. */
  whenChangesEnd(): Promise<void> {
    return this.changes.settled();
  }

  /** The custom definitions as last loaded, at once. */
  getPropertyDefinitionsSnapshot(): PropertyDefinitions {
    return this.definitions;
  }

  /** A number that moves with every change of the definitions. */
  markPropertyDefinitionsChanged(): number {
    return this.revision;
  }

  /** The same definitions look different now, as dates do in another format. */
  markLookChanged(): void {
    this.revision += 1;
  }

  /** The display settings of a built-in property; null when the key has none to set. */
  getBuiltinPropertyConfig(key: string): BuiltinPropertyConfig | null {
    return isConfigurableBuiltin(key) ? (ownValue(this.configs, key) ?? {}) : null;
  }

  /** Every known property, built-in ones first. */
  listPropertyFields(): PropertyFieldListing[] {
    return [
      ...Object.values(BUILTIN_PROPERTY_FIELDS)
        .filter((field) => !field.hidden)
        .map(({ key, type, label }) => ({
          key,
          type,
          label,
          builtin: true,
          configurable: isConfigurableBuiltin(key),
        })),
      ...Object.entries(this.definitions).map(([key, definition]) => ({
        key,
        type: definition.type ?? "text",
        label: definition.label || key,
        builtin: false,
        configurable: false,
      })),
    ];
  }

  /** With what somebody has `seen` before they changed it, the choices that came into the file since then stay. */
  async savePropertyDefinition(key: string, definition: PropertyDefinition, seen?: PropertyDefinition): Promise<void> {
    assertStorable(key, definition);
    await this.change((map) => {
      const next = seen ? withLaterOptions(definition, seen, ownValue(map, key)) : definition;
      const { showInFileBrowser, ...saved } = copyPlain(next);
      const shows = propertyKindOf(definition).hasOptions === true && showInFileBrowser === true;
      // One property at a time shows in the file browser.
      if (shows) {
        for (const [other, own] of Object.entries(map)) {
          if (!isPlainObject(own) || own["showInFileBrowser"] !== true) continue;
          const { showInFileBrowser: _, ...rest } = own;
          map[other] = rest;
        }
      }
      map[key] = shows ? { ...saved, showInFileBrowser } : saved;
      return true;
    });
  }

  /** Removes a definition. The notes keep their values. */
  async deletePropertyDefinition(key: string): Promise<void> {
    if (key === BUILTIN_CONFIGS_KEY) return;
    await this.change((map) => {
      const isKnown = Object.hasOwn(map, key);
      delete map[key];
      return isKnown;
    });
  }

  /** Adds the definitions whose keys are free, all or none being valid, and gives the keys that were added. */
  async registerPropertyDefinitions(map: PropertyDefinitions): Promise<readonly string[]> {
    for (const [key, definition] of Object.entries(map)) assertStorable(key, definition);
    const added = await this.data.registerPropertyDefs(map);
    this.invalidateDefsCache();
    await this.loadDefs();
    return added;
  }

  async saveBuiltinPropertyConfig(key: string, input: unknown): Promise<void> {
    if (!isBuiltinProperty(key)) throw new Error(`Unknown built-in property: ${key}`);
    const config = normalizeBuiltinPropertyConfig(key, input);
    await this.change((map) => {
      const properties = recordFrom(Object.entries(storedConfigs(map)));
      if (Object.keys(config).length > 0) properties[key] = config;
      else delete properties[key];
      if (Object.keys(properties).length > 0) map[BUILTIN_CONFIGS_KEY] = { version: 1, properties };
      else delete map[BUILTIN_CONFIGS_KEY];
      return true;
    });
  }

  /** The choice that a typed text stands for, added to the property when that is allowed. */
  async addListOptionFromEditor(key: string, typed: string): Promise<ListOption> {
    const text = typed.trim();
    if (text === "") throw new Error("List options cannot be empty.");
    let option: ListOption = { value: text };
    await this.change((map) => {
      const definition = ownValue(map, key) as PropertyDefinition | undefined;
      if (!definition || !propertyKindOf(definition).hasOptions) throw new Error("List property definition not found.");
      const known = listOptionsOf(definition).find(
        ({ value }) => value.toLocaleLowerCase() === text.toLocaleLowerCase(),
      );
      if (known) {
        option = known;
        return false;
      }
      if (definition.allowNewOptions !== true) {
        throw new Error("This property does not allow new options from the editor.");
      }
      const options = Array.isArray(definition.options) ? definition.options : [];
      option = { value: text };
      map[key] = { ...definition, options: [...options, option] };
      return true;
    });
    return option;
  }

  private change(edit: (map: PlainObject) => boolean): Promise<void> {
    const { vault } = this;
    return this.changes.run("", async () => {
      let { epoch } = this;
      const map = await this.data.changePropertyDefs((current) => {
        epoch = this.epoch;
        return edit(current);
      });
      if (this.vault !== vault) return;
      const isOvertaken = this.epoch !== epoch;
      this.epoch += 1;
      this.running = null;
      this.adopt(map);
      // The file may have changed once more, so the next load still has to look.
      if (isOvertaken) this.isFresh = false;
    });
  }

  private adopt(read: PlainObject): void {
    const map = withoutFalseColors(read);
    const definitions = deepFreeze(
      recordFrom(
        Object.entries(map).flatMap(([key, value]) =>
          key !== BUILTIN_CONFIGS_KEY && isPlainObject(value) ? [[key, usableSettings(value)] as const] : [],
        ),
      ),
    ) as PropertyDefinitions;
    const configs = deepFreeze(
      recordFrom(
        Object.entries(storedConfigs(map))
          .filter(([key]) => isBuiltinProperty(key))
          .map(([key, config]) => [key, normalizeBuiltinPropertyConfig(key, config)] as const),
      ),
    );
    this.isFresh = true;
    if (jsonEqual(definitions, this.definitions) && jsonEqual(configs, this.configs)) return;
    this.definitions = definitions;
    this.configs = configs;
    this.revision += 1;
  }
}

const NO_DEFINITIONS: PropertyDefinitions = Object.freeze(emptyRecord<never>());

/** The file's map. Anything else is someone's damaged file, which a save would wipe out. */
function readable(read: unknown): PlainObject {
  if (isPlainObject(read)) return read;
  throw new Error("The properties could not be read.");
}

function withLaterOptions(
  definition: PropertyDefinition,
  seen: PropertyDefinition,
  stored: unknown,
): PropertyDefinition {
  const known = new Set([...listOptionsOf(seen), ...listOptionsOf(definition)].map(({ value }) => value));
  const later = listOptionsOf(asPlainObject(stored)).filter(({ value }) => !known.has(value));
  const isSame = !propertyKindOf(definition).hasOptions || later.length === 0;
  return isSame ? definition : { ...definition, options: [...listOptionsOf(definition), ...later] };
}

const TEXT_SETTINGS = ["label", "type", "format", "customFormat", "query", "expression", "valueType"];
const MAX_DECIMALS = 20;

/** A slip in a file that was edited by hand must not keep notes from opening. The file stays as it is. */
function usableSettings(definition: PlainObject): PlainObject {
  const isUsable = ([name, value]: [string, unknown]) => {
    if (name === "decimals") return typeof value === "number" && value <= MAX_DECIMALS;
    return typeof value === "string" || !TEXT_SETTINGS.includes(name);
  };
  return recordFrom(Object.entries(definition).filter(isUsable));
}

function storedConfigs(map: PlainObject): Readonly<PlainObject> {
  return asPlainObject(asPlainObject(ownValue(map, BUILTIN_CONFIGS_KEY))["properties"]);
}

function assertStorable(key: string, definition: PropertyDefinition): void {
  const problem = validatePropertyDefinition(key, definition) ?? propertyKindOf(definition).problemOf?.(definition);
  if (problem) throw new Error(problem);
}
