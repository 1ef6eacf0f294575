/** The answer of `GET /api/projects`. */
export interface ProjectList {
  /** The folder of the project that answers. */
  readonly current: string;
  readonly projects: readonly KnownProject[];
  /** The project that was to be opened at the start and is gone. Told once. */
  readonly skippedMissingProject?: { readonly name: string; readonly directory: string };
}

/** A project that was opened on this computer before. */
export interface RecentProject {
  readonly directory: string;
  readonly name?: string;
  readonly openedAt?: string;
  /** Instead of `openedAt`, of a project that came from the cloud and was never opened here. */
  readonly restoredAt?: string;
  /** Its folder holds no project any more. */
  readonly missing?: true;
}

export interface KnownProject extends RecentProject {
  /** What other windows do with it; absent when none has it. */
  readonly open?: boolean;
  readonly busy?: boolean;
}

/** The answer of `GET /api/folders`. */
export interface FolderList {
  readonly path: string;
  /** Null at the root of a file system. */
  readonly parent: string | null;
  readonly home: string;
  /** Whether the folder itself holds a research. */
  readonly project: boolean;
  readonly folders: readonly { name: string; path: string; project: boolean }[];
}

/** The answer of `GET /api/projects/default-location`. */
export interface DefaultLocation {
  /** Where a new project goes unless the user picks another place; it may be missing. */
  readonly path: string;
  /** The folder in which a picker starts. */
  readonly pickerPath: string;
}

/** The answer when a project was opened or created. */
export interface OpenedProject {
  readonly directory: string;
  /** The new project is open, but what it was to begin with did not start. */
  readonly starterError?: string;
}
