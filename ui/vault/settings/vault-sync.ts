import { hasOwn } from "../../../shared/json/values";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../startup/device-keys";
import type { AiDefaultMode, GeneralSections, StyleSettings } from "./app-settings";
import {
  extractLegacyTypeFolderSettings,
  extractLegacyTypeTemplateSettings,
  folderOverridesFromLegacy,
  type LegacyTypeSettings,
  legacyMembersOfVaultFlat,
  legacyTypeFolderSettingsFromVaultFlat,
  legacyTypeTemplateSettingsFromVaultFlat,
  migrateLegacyTypeSettings,
  type NoteTypeDefsPort,
  templateOverridesFromLegacy,
} from "./legacy-type-settings";
import { normalizeAiDefaultMode } from "./normalize";
import { generalFromProfile, legacySectionsOfProfile, styleFromProfile } from "./profiles";
import { hasNonDefaultGeneral, hasNonDefaultStyle, type SettingsStore } from "./settings-store";
import {
  type FlatSettings,
  flattenGeneralForVault,
  flattenStyleForVault,
  generalFromVaultFlat,
  styleFromVaultFlat,
} from "./vault-flat";
import { type MirrorFile, VaultMirror } from "./vault-mirror";

/** What the settings need of the open vault. */
export interface SettingsVault extends NoteTypeDefsPort {
  getVaultGeneralSettings(): Promise<FlatSettings | null>;
  reviseVaultGeneralSettings(revise: (flat: FlatSettings | null) => FlatSettings | null): Promise<unknown>;
  getVaultStyleSettings(): Promise<FlatSettings | null>;
  reviseVaultStyleSettings(revise: (flat: FlatSettings | null) => FlatSettings | null): Promise<unknown>;
  onVaultFileChange?(path: string, listener: () => void): (() => void) | undefined;
}

export interface VaultSettingsPorts {
  readonly settings: SettingsStore;
  /** The data of the open vault, once it is ready. */
  openVault(): Promise<SettingsVault>;
  /** Strings kept on this device. */
  readonly store: DeviceStore;
  /** Tells the vaults of this device apart. */
  readonly vaultKey: () => string;
  readonly generalPath: string;
  readonly stylePath: string;
  /** What was set is only on this device so far. */
  onUnsaved?(error: unknown): void;
}

export interface VaultSyncResult {
  /** "promoted" when the vault got this device's settings, "loaded" when the device got the vault's. */
  readonly status: "local-default" | "loaded" | "promoted";
}

export interface VaultSyncOptions {
  /** Writes the device's settings to a vault that has none. */
  readonly autoPromote?: boolean;
}

/** Another vault was opened meanwhile, and its settings count. */
const OVERTAKEN: VaultSyncResult = { status: "local-default" };

/** Where the assistant's default mode was kept before it became a setting. */
const LEGACY_AI_MODE_KEY = "quimbel-ai-default-mode";
const AI_MODE = "general.aiDefaultMode";
/** Whose settings this device has, by the key of the vault. The name of the part follows. */
const SETTINGS_OWNER_KEY_PREFIX = "quimbel:settings-of:";

/** Lets settings follow the vault: to be called for each vault that is opened. */
export class VaultSettingsSync {
  private readonly general: VaultMirror;
  private readonly style: VaultMirror;
  /** The parts that are known to be those of the open vault. */
  private readonly claimed = new Set<"general" | "style">();

  constructor(private readonly ports: VaultSettingsPorts) {
    const { settings } = ports;
    this.general = new VaultMirror({
      label: "general",
      current: () => flattenGeneralForVault(settings.getSettings()),
      replace: (flat) => settings.replaceGeneral(generalFromVaultFlat(flat), { persistGeneralToVault: false }),
      complete: (flat) => flattenGeneralForVault(generalFromVaultFlat(flat)),
      // They wait for a registry of note types that can be read.
      others: legacyMembersOfVaultFlat,
      onUnsaved: (error) => ports.onUnsaved?.(error),
    });
    this.style = new VaultMirror({
      label: "style",
      current: () => flattenStyleForVault(settings.getStyle()),
      replace: (flat) =>
        settings.replaceStyle(styleFromVaultFlat(flat), { persistStyleToVault: false, preserveDeviceLocal: true }),
      complete: (flat) => flattenStyleForVault(styleFromVaultFlat(flat)),
      onUnsaved: (error) => ports.onUnsaved?.(error),
    });
    // Another tab may have put those of its own vault there meanwhile.
    settings.onChange(() => {
      for (const part of this.claimed) this.claim(part);
    });
    settings.installMirrors({ writeGeneral: () => this.general.exchange(), writeStyle: () => this.style.exchange() });
  }

  async initVaultGeneralSync({ autoPromote = true }: VaultSyncOptions = {}): Promise<VaultSyncResult> {
    const { settings } = this.ports;
    const mirror = this.general;
    const isCurrent = mirror.pause();
    this.claimed.delete("general");
    const vault = await this.ports.openVault();
    const file: MirrorFile = {
      read: async () => unlessEmptied(await vault.getVaultGeneralSettings()),
      revise: (change) => vault.reviseVaultGeneralSettings((flat) => change(unlessEmptied(flat))),
      watch: (listener) => vault.onVaultFileChange?.(this.ports.generalPath, listener),
    };
    const flat = await file.read();
    if (!isCurrent()) return OVERTAKEN;
    const legacyMode = this.legacyAiMode();
    const hasMode = flat !== null && hasOwn(flat, AI_MODE);
    if (flat) mirror.adopt(flat);
    else if (this.areOfOtherVault("general")) {
      mirror.adopt({});
      settings.legacyTypeFolders = {};
      settings.legacyTypeTemplates = {};
    }
    this.claim("general");
    if (legacyMode && !hasMode) settings.updateSettingsForLocalMigration({ general: { aiDefaultMode: legacyMode } });

    const migration = await migrateLegacyTypeSettings(
      vault,
      flat ? legacyTypeFolderSettingsFromVaultFlat(flat) : settings.legacyTypeFolders,
      flat ? legacyTypeTemplateSettingsFromVaultFlat(flat) : settings.legacyTypeTemplates,
    );
    if (!isCurrent()) return OVERTAKEN;
    const migrated = migration.status === "migrated";
    if (migrated && !flat) {
      settings.legacyTypeFolders = {};
      settings.legacyTypeTemplates = {};
      settings.commitSettings(settings.getSettings());
    }
    const hasOwnSettings = flat ? legacyMode !== null && !hasMode : hasNonDefaultGeneral(settings.getSettings());
    const writes = migrated || (autoPromote && hasOwnSettings);
    if (writes) await mirror.fill(file, { moved: migrated });
    if (hasMode || (legacyMode && autoPromote)) this.ports.store.removeItem(LEGACY_AI_MODE_KEY);
    if (!isCurrent()) return OVERTAKEN;
    mirror.follow(file);
    return { status: flat ? "loaded" : writes ? "promoted" : "local-default" };
  }

  async initVaultStyleSync({ autoPromote = true }: VaultSyncOptions = {}): Promise<VaultSyncResult> {
    const { settings } = this.ports;
    const mirror = this.style;
    const isCurrent = mirror.pause();
    this.claimed.delete("style");
    const vault = await this.ports.openVault();
    const file: MirrorFile = {
      read: async () => unlessEmptied(await vault.getVaultStyleSettings()),
      revise: (change) => vault.reviseVaultStyleSettings((flat) => change(unlessEmptied(flat))),
      watch: (listener) => vault.onVaultFileChange?.(this.ports.stylePath, listener),
    };
    const flat = await file.read();
    if (!isCurrent()) return OVERTAKEN;
    if (flat || this.areOfOtherVault("style")) mirror.adopt(flat ?? {});
    this.claim("style");
    const promotes = !flat && autoPromote && hasNonDefaultStyle(settings.getStyle());
    if (promotes) await mirror.fill(file);
    if (!isCurrent()) return OVERTAKEN;
    mirror.follow(file);
    return { status: flat ? "loaded" : promotes ? "promoted" : "local-default" };
  }

  /** Makes a profile's general settings those of the device and the vault. */
  async importGeneralProfile(profile: unknown): Promise<GeneralSections> {
    const { settings } = this.ports;
    const sections = generalFromProfile(profile);
    const vault = await this.ports.openVault();
    const legacy = legacySectionsOfProfile(profile);
    const folders = extractLegacyTypeFolderSettings(legacy.general);
    const templates = extractLegacyTypeTemplateSettings(legacy.templates);
    if (isAny(folderOverridesFromLegacy(folders)) || isAny(templateOverridesFromLegacy(templates))) {
      const { status } = await migrateLegacyTypeSettings(vault, folders, templates);
      if (status !== "migrated") {
        throw new Error("The profile contains legacy type settings that could not be migrated.");
      }
    }
    if (isAny(folders)) settings.legacyTypeFolders = {};
    if (isAny(templates)) settings.legacyTypeTemplates = {};
    await vault.reviseVaultGeneralSettings(() => flattenGeneralForVault(sections));
    settings.replaceGeneral(sections, { persistGeneralToVault: false });
    return sections;
  }

  importStyleProfile(profile: unknown): StyleSettings {
    this.ports.settings.replaceStyle(styleFromProfile(profile));
    return this.ports.settings.getStyle();
  }

  /** Resolves when the vault holds what was set. To be awaited before it closes. */
  async settled(): Promise<void> {
    await Promise.all([this.general.settled(), this.style.settled()]);
  }

  /** A vault without settings begins with the usual ones, not with those of the vault that was open before. */
  private areOfOtherVault(part: "general" | "style"): boolean {
    const { store, vaultKey } = this.ports;
    const owner = readDeviceKey(store, SETTINGS_OWNER_KEY_PREFIX + part);
    return owner !== null && owner !== vaultKey();
  }

  private claim(part: "general" | "style"): void {
    const { store, vaultKey } = this.ports;
    this.claimed.add(part);
    writeDeviceKey(store, SETTINGS_OWNER_KEY_PREFIX + part, vaultKey());
  }

  private legacyAiMode(): AiDefaultMode | null {
    return normalizeAiDefaultMode(this.ports.store.getItem(LEGACY_AI_MODE_KEY)) || null;
  }
}

/**
 * Every setting is written, also those at their defaults. A file with none was emptied by another program, and is as good
 * as missing: this device still knows what it held.
 */
function unlessEmptied(flat: FlatSettings | null): FlatSettings | null {
  return flat && Object.keys(flat).length > 0 ? flat : null;
}

function isAny(settings: LegacyTypeSettings): boolean {
  return Object.keys(settings).length > 0;
}
