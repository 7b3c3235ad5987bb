/** The vault's own folder. */
export const VAULT_CONFIG_FOLDER = ".quimbel";

/** Custom note types and what a vault changes about built-in ones. */
export const NOTE_TYPE_REGISTRY_PATH = ".quimbel/note-types.json";
export const PROPERTY_DEFINITIONS_PATH = ".quimbel/property-defs.json";
/** The order of the property rows, note by note. */
export const PROPERTY_ORDER_PATH = ".quimbel/property-order.json";
export const TAG_REGISTRY_PATH = ".quimbel/tag-registry.json";
export const LINK_BINDINGS_PATH = ".quimbel/link-bindings.json";
