/*
 * Covers the way of an estimate: it is read and checked, then compared with this computer or with
 * the machines a run may use. Two last tests look at the machines' side, at which entries count
 * and which a catalogue may hold. The expected sentences are spelled out in full because people
 * read them.
 */
import { describe, expect, test } from 'vitest';
import {
  checkBeforeStart,
  checkSpecs,
  describeNeeds,
  localResources,
  readNeeds,
  specsOf,
} from './resource-needs.ts';

describe('an estimate of what a run needs', () => {
  test('is kept with its reason, whatever else was written', () => {
    // A null counts as not given and x is no known amount, so both drop out; a zero is an answer
    // and stays.
    const needs = readNeeds({
      memoryGb: 8,
      cpus: null,
      gpus: 0,
      hours: 2,
      basis: ' 数据 2 GB ',
      x: 1,
    });
    expect(needs).toEqual({ memoryGb: 8, gpus: 0, hours: 2, basis: '数据 2 GB' });
    expect(describeNeeds(needs)).toBe('内存 8 GB、CUDA GPU 0 张、时长 2 小时');
    expect(readNeeds(null, { required: false })).toBeNull();
  });

  // Amounts are checked before the basis: -1 is refused for its sign although its basis is missing
  // too.
  const basis = '数据';
  test.each([
    [undefined, '需要资源预估。'],
    [[], '资源预估需要是对象。'],
    [{ cpus: '4', basis }, '资源预估的 cpus 需要是非负数。'],
    [{ memoryGb: -1 }, '资源预估的 memoryGb 需要是非负数。'],
    [{ basis }, '资源预估至少要写内存、CPU、GPU、磁盘或时长中的一项。'],
    [{ hours: 1, basis: ' ' }, /需要写依据 basis/],
    [{ hours: 1, basis: '字'.repeat(501) }, /不超过 500 字/],
  ])('is refused: %j', (input, message) => {
    expect(() => readNeeds(input)).toThrow(message);
  });
});

describe('before a run starts', () => {
  // Fixes the available memory at 10 GB, for which the messages expect a line of 8 GB on whatever
  // computer the test runs.
  const environment = { SYLVENT_MEMORY_AVAILABLE_MB: String(10 * 1024) };
  const check = (needs: object, targets?: Parameters<typeof checkBeforeStart>[1]['targets']) =>
    checkBeforeStart({ ...needs, basis: '数据' }, { environment, directory: '.', targets });
  const advice = '请缩小规模，或在任务书里授权已登记的远程算力，或请人在算力页添加够用的机器。';

  test('this computer has to have what it needs', async () => {
    // Cores and free disk differ between computers, so the limits are asked for and not written
    // down.
    const { cpus, diskFreeGb } = await localResources(environment, '.');
    // Needs equal to the limit pass, as only more than there is falls short; hours are compared
    // with nothing.
    expect(await check({ memoryGb: 8, cpus, diskGb: 0, hours: 1e9 })).toBeNull();
    expect(await check({ memoryGb: 8.1, cpus: cpus + 1 })).toBe(
      `这台电脑不够（预估需要内存 8.1 GB，这台电脑现在可用约 10 GB，安全线 8 GB；CPU需要 ${cpus + 1} 核，只有 ${cpus} 核），不在本机开跑，${advice}`,
    );
    expect(await check({ diskGb: 1e9 })).toContain(`磁盘需要 1000000000 GB，只有 ${diskFreeGb}`);
  });

  // Against 32 GB, 4 cores and 2 GPUs, the first is not blamed for GPUs, of which its specs say
  // nothing. The second has its one GPU from gpuCount, which counts for its type.
  const small = { name: '小', type: 'ssh', specs: { memoryGb: 4, cpus: 2 } };
  const rented = { name: '租', type: 'autodl', gpuCount: 1 };
  test.each([
    ['one that is large enough will do', [small, { name: '大', specs: { memoryGb: 64 } }], null],
    ['one that nobody knows may do', [small, { name: '新', type: 'ssh' }], null],
    [
      'none is large enough',
      [small, rented],
      `资源预估超出授权的算力目标：小（内存需要 32 GB，只有 4 GB，CPU需要 4 核，只有 2 核）；租（CUDA GPU需要 2 张，只有 1 张）。${advice}`,
    ],
  ])('of the machines that it may use %s', async (_, targets, expected) => {
    expect(await check({ memoryGb: 32, cpus: 4, gpus: 2 }, targets)).toBe(expected);
  });
});

test('only what is known of a machine counts', () => {
  expect(specsOf({ type: 'ssh', gpuCount: 2 })).toBeNull();
  // A figure in specs wins over gpuCount, and a null one is left out.
  expect(specsOf({ type: 'autodl', gpuCount: 2, specs: { gpus: 4, cpus: null } })).toEqual({
    gpus: 4,
  });
});

// Null as the message means that the specs are accepted.
test.each([
  [undefined, null],
  [{ memoryGb: 1.5, gpus: 0 }, null],
  ['8 GB', '算力目标 甲 的 specs 需要是对象。'],
  [
    { hours: 1 },
    '算力目标 甲 的 specs.hours 不合法：只认 memoryGb、cpus、gpus、gpuMemoryGb、diskGb 的非负数。',
  ],
  [{ cpus: null }, /specs\.cpus 不合法/],
])('a catalogue says of a machine: %j', (specs, message) => {
  const check = () => checkSpecs('甲', specs);
  if (message) expect(check).toThrow(message);
  else check();
});
