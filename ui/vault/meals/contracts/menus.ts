import type { DateRange } from "./meals";

/** A saved plan that can be used for any days. */
export interface MenuEntry {
  readonly id: string;
  readonly title: string;
}

export interface ApplyMenuOptions {
  /** Moves the meals of those days to the trash first. */
  readonly replace?: boolean;
  /** Tells what would happen and writes nothing. */
  readonly dryRun?: boolean;
  readonly origin?: string;
}

export interface MenuResult extends DateRange {
  /** The ids of the new meals; empty in a dry run. */
  readonly created: readonly string[];
  readonly toCreate: number;
  /** Whether the new meals are for the owner alone, as the menu is. */
  readonly private: boolean;
  /** "Day 2 · dinner": what had a meal already. */
  readonly skipped: readonly string[];
  /** The ids of the meals that go to the trash. */
  readonly replaced: readonly string[];
  readonly warnings: readonly string[];
}

export interface MenuOperations {
  /** By title. */
  listMenus(): readonly MenuEntry[];
  /** Saves the meals of some days as a menu and gives its id. */
  saveWeekAsMenu(range: DateRange, title: string, origin?: string): Promise<string>;
  applyMenu(menuId: string, startDate: string, options?: ApplyMenuOptions): Promise<MenuResult>;
}
