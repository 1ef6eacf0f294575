import { readAccountLanguage } from '#account/account-language';
import { readInterfaceLanguage } from '#config/settings';
import { documentReaders } from '#papers/document-readers';
import { lastProject, openResearch, projectManifest } from '#research/projects';
import { resolveLanguage } from '#rules/languages/languages';
import { translator } from '#rules/languages/translator';

const directory = process.argv[2] ?? (await lastProject(process.env));

if (directory && (await projectManifest(directory))) {
  const translate = translator(await readLanguage());
  const research = await openResearch(directory, { readers: documentReaders });
  const { project, nodes, edges } = await research.board();
  const counts = translate('ui.cardsRelations', { v0: nodes.length, v1: edges.length });
  console.log(`${project}: ${counts}`);
  await research.repository.close();
} else {
  console.log('Sylvent has no window yet. Name the folder of a research to see what it holds:');
  console.log('npm start -- <folder>');
}

/** That of the account, else the one chosen in the settings, else the system's. */
async function readLanguage() {
  const { locale } = new Intl.DateTimeFormat().resolvedOptions();
  return (await readAccountLanguage()) ?? resolveLanguage(await readInterfaceLanguage(), locale);
}
