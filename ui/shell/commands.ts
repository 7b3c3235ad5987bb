/** Where a command was asked for: by a key press, or from a list of commands. */
export interface CommandContext {
  /** What had the focus. */
  readonly target: EventTarget | null;
}

export interface ShellCommand {
  /** Exactly false means that there was nothing to do: the key then goes to whatever has the focus. */
  run(context: CommandContext): unknown;
  /** Lists leave out what can't be done now. Always, unless given. */
  isAvailable?(): boolean;
}

/**
 * What the actions with shortcuts do. A feature adds the commands that it brings when it starts; until then their
 * keys do nothing and no list offers them.
 */
export class CommandTable {
  private readonly commands = new Map<string, ShellCommand>();

  /** The answer takes the command away again; a later one under the same id stays. */
  provide(id: string, command: ShellCommand): () => void {
    this.commands.set(id, command);
    return () => {
      if (this.commands.get(id) === command) this.commands.delete(id);
    };
  }

  get(id: string): ShellCommand | undefined {
    return this.commands.get(id);
  }

  isAvailable(id: string): boolean {
    const command = this.commands.get(id);
    return command !== undefined && command.isAvailable?.() !== false;
  }
}

/** The commands of this window. */
export const shellCommands = new CommandTable();
