console.log(
  'Sylvent has no window to open yet. What exists is the research record store: see README.md.',
);
