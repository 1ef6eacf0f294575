import { expect, test } from 'vitest';
import {
  extractImportProjectFolder,
  isSameOrSubdirectory,
  sanitizeProjectFolderName,
  suggestProjectNameFromFolder,
  suggestProjectNameFromPaperFile,
  suggestProjectNameFromPaperInput,
} from './project-names.ts';

test.each([
  ['...hidden/name', 'hidden-name'],
  [' .hidden', 'hidden'],
  ['a\\:/b \n c', 'a-b c'],
  [`${'a'.repeat(53)} ${'b'.repeat(6)}`, 'a'.repeat(53)],
  [`${'a'.repeat(53)}😀`, 'a'.repeat(53)],
  [' / ', '-'],
  ['...', ''],
])('the text %j makes the folder name %j', (text, name) => {
  expect(sanitizeProjectFolderName(text)).toBe(name);
});

test.each([
  ['https://arxiv.org/abs/2401.01234v2', 'arXiv-2401.01234v2'],
  ['https://doi.org/10.48550/arXiv.2401.01234', 'arXiv-2401.01234'],
  ['arxiv: 2401.0123', 'arXiv-2401.0123'],
  ['doi:10.1000/xyz?x=1', 'DOI-10.1000-xyz'],
  ['10.1000/a:b/c', 'DOI-10.1000-a-b-c'],
  ['https://a.test/papers/My_Paper.pdf?download=1', 'My Paper'],
  ['https://a.test/%E8%AE%BA%E6%96%87/', '论文'],
  ['https://a.test/100%', '100%'],
  ['https://a.test/articles/1/View', ''],
  ['https://a.test', ''],
  ['file:///etc/passwd', ''],
  ['a paper on ducks', ''],
  [' ', ''],
])('the paper %j names its project %j', (input, name) => {
  expect(suggestProjectNameFromPaperInput(input)).toBe(name);
});

test('a project is named after the file or folder that it is made of', () => {
  expect(suggestProjectNameFromPaperFile('C:\\Papers\\Deep__Nets_2.PDF')).toBe('Deep Nets 2');
  expect(suggestProjectNameFromFolder('/x/notes/')).toBe('notes');
  expect(suggestProjectNameFromFolder('/x/notes', '/y')).toBe('notes');
  expect(suggestProjectNameFromFolder('/x/notes', '/x/')).toBe('notes-sylvent');
  expect(suggestProjectNameFromFolder('/')).toBe('');
});

test.each([
  ['C:\\Data', 'c:/data/sub', true],
  ['/data/', '/data', true],
  ['/data', '/database', false],
  ['/data', '/Data/sub', false],
  ['', '/data', false],
])('in the folder %j lies %j: %s', (base, candidate, expected) => {
  expect(isSameOrSubdirectory(base, candidate)).toBe(expected);
});

test.each([
  ['导入已有项目 ： /data/旧 项目 ', '/data/旧 项目'],
  ['Import Existing project:C:\\old', 'C:\\old'],
  ['导入已有项目：', ''],
  ['请导入已有项目：/data', ''],
])('the request %j names the folder %j', (request, folder) => {
  expect(extractImportProjectFolder(request)).toBe(folder);
});
