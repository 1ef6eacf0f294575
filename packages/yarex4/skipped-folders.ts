/** They can be built again, or belong to the record or the host: no scan of a workspace enters them. */
export const skippedFolders: ReadonlySet<string> = new Set([
  '.git',
  '.sylvent',
  'yarex',
  '.cache',
  '.venv',
  '__pycache__',
  'node_modules',
  '.ipynb_checkpoints',
  '.pytest_cache',
  '.mypy_cache',
  '.ruff_cache',
]);
