import type { ProcessRow, ProcessTable } from './process-table.ts';

/** What is known of a tree from the looks before. */
interface KnownTree {
  readonly pid: number;
  /** Soon after its root had started. */
  readonly createdAt: number;
  readonly members: ReadonlyMap<number, ProcessRow>;
  /** Those that began with a member and still had one. */
  readonly groups: ReadonlySet<number>;
  readonly table: ProcessTable;
}

/** Who in a table belongs to the tree, and which of them are new to it. */
export function findAlive(table: ProcessTable, tree: KnownTree) {
  // Linux counts starts from its own, so all of them move when somebody sets the clock
  const moved = startOf(table.get(process.pid)) - startOf(tree.table.get(process.pid)) || 0;
  const isKnown = (row: ProcessRow) => startOf(row) - startOf(tree.members.get(row.pid)) === moved;
  const isNewRoot = (row: ProcessRow) =>
    row.pid === tree.pid && tree.members.size === 0 && startOf(row) <= tree.createdAt;
  // its parent came and went unseen; no other process gets a number that still names a group
  const isOrphan = (row: ProcessRow) => tree.groups.has(row.groupId) && !table.has(row.groupId);

  const rows = [...table.values()];
  const children = Map.groupBy(rows, (row) => row.parentId);
  const alive = new Set(rows.filter((row) => isKnown(row) || isNewRoot(row) || isOrphan(row)));
  for (const row of alive) {
    for (const child of children.get(row.pid) ?? []) alive.add(child); // whose own come later
  }
  return { alive, newcomers: [...alive].filter((row) => !isKnown(row)) };
}

function startOf(row: ProcessRow | undefined): number {
  return row ? Date.parse(`${row.identity} UTC`) : Number.NaN;
}
