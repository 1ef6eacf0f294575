import { documentReaders } from '#papers/document-readers';
import { lastProject, openResearch, projectManifest } from '#research/projects';

const directory = process.argv[2] ?? (await lastProject(process.env));

if (directory && (await projectManifest(directory))) {
  const research = await openResearch(directory, { readers: documentReaders });
  const { project, nodes, edges } = await research.board();
  const { length: messages } = research.repository.messages();
  console.log(`${project}: ${nodes.length} cards and materials, ${edges.length} relations,`);
  console.log(`${messages} messages. Sylvent has no window yet in which to show them.`);
  await research.repository.close();
} else {
  console.log('Sylvent has no window yet. Name the folder of a research to see what it holds:');
  console.log('npm start -- <folder>');
}
