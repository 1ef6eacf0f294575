/*
 * Runs `ProjectSwitch` on real folders and locks in a temporary home, while the services of a
 * project are mostly played by proxies that report what is asked of them. The tests follow a
 * project from opening to closing, then the change to another one, then the making of a new one
 * with its first message. Whether a folder is free is often checked by simply opening it again,
 * which fails as long as another switch holds its lock.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { RunStatus } from '#rules/presentation/run-view';
import { type ProjectMakers, projectMakers } from './project-services.ts';
import { ProjectSwitch, type ProjectSwitchOptions } from './project-switch.ts';
import { createSharedHostServices, type SharedHostServices } from './shared-services.ts';

let home: string;
let directory: string;
let services: SharedHostServices;
let opened: ProjectSwitch[];

beforeEach(async () => {
  // Home, settings and the list of projects all lie in a folder of their own for each test, so
  // nothing carries over and nothing of the user's is touched.
  home = await mkdtemp(join(tmpdir(), 'sylvent-switch-'));
  directory = join(home, 'first');
  await mkdir(directory);
  const environment = {
    PATH: process.env.PATH,
    HOME: home,
    GIT_CONFIG_NOSYSTEM: '1',
    SYLVENT_SETTINGS: join(home, '.sylvent/settings.json'),
    SYLVENT_PROJECTS: join(home, '.sylvent/projects.json'),
  };
  services = createSharedHostServices({ environment });
  opened = [];
});

afterEach(async () => {
  // Switches go first, because they hold the folders and use the shared services. Failures are
  // swallowed: some tests play services whose stop throws, and the rest of the clean-up must still
  // run.
  for (const projects of opened) await projects.close().catch(() => {});
  await services.close();
  await rm(home, { recursive: true });
});

function createSwitch(options: Partial<ProjectSwitchOptions> = {}): ProjectSwitch {
  const projects = new ProjectSwitch({
    environment: services.environment,
    services,
    directory,
    projectsDirectory: join(home, 'Documents/Sylvent'),
    startChatRun: null,
    onChange: () => {},
    onClosing: () => {},
    ...options,
  });
  // Noted before `open` is called, so that a switch whose opening fails or hangs is closed as
  // well.
  opened.push(projects);
  return projects;
}

async function openFirst(options?: Partial<ProjectSwitchOptions>): Promise<ProjectSwitch> {
  const projects = createSwitch(options);
  await projects.open();
  return projects;
}

/** Services that do nothing but tell `onStep` what is asked of them. */
function playServices(onStep: (step: string) => unknown): ProjectMakers {
  const play = (name: string) => () => {
    onStep(name);
    // These members are read as plain values. Without an entry here the proxy would answer with a
    // function, which is truthy, and an idle service would look busy.
    const state = { site: null, active: null, changing: false, canvasUrl: null, additions: null };
    // There is no `set` trap, so what is assigned lands in `state` and is found from then on.
    // Awaiting the proxy itself would never end, since `then` is answered with a function that
    // ignores its callbacks.
    return new Proxy<Record<string, unknown>>(state, {
      get: (service, member: string) =>
        member in service ? service[member] : async () => onStep(`${name}.${member}`),
    });
  };
  const makers = Object.keys(projectMakers).map((name) => [name, play(name)]);
  return Object.fromEntries(makers) as ProjectMakers;
}

describe('the services of a project', () => {
  test('are opened one after the other and closed before the folder is free again', async () => {
    const steps: string[] = [];
    const note = (step: string) => steps.push(step);
    const projects = await openFirst({
      makers: playServices(note),
      onStage: (stage) => note(`- ${stage}`),
      onClosing: () => note('- closing'),
    });
    projects.connect(4179);
    await projects.close();
    // The cloud services are initialised one by one as they are made; the others are first all
    // made, and recover only after 'recover-state'. Dispatching comes last, when recovery and
    // plugins are done. On the way down the conversation and the executions stop before the cloud
    // services, which end in the reverse of the order they were made in.
    expect(steps).toEqual([
      '- open-research',
      '- acquire-lock',
      'terminals',
      '- init-sync',
      ...['sync', 'sync.initialize', 'cloud', 'cloud.initialize'],
      ...['conversationCloud', 'conversationCloud.initialize', 'publisher'],
      ...['executions', 'workspaceFiles', 'conversation'],
      ...['manuscripts', 'externalChat', 'conversationMeta'],
      '- recover-state',
      ...['workspaceFiles.initialize', 'manuscripts.recover'],
      ...['externalChat.initialize', 'conversationMeta.initialize'],
      ...['conversation.startTracking', 'conversation.recover', 'executions.recover'],
      'dshRuntime',
      '- sync-plugins',
      'dshRuntime.syncProject',
      'conversation.dispatch',
      '- closing',
      ...['dshRuntime.stop', 'terminals.close', 'manuscripts.close', 'externalChat.close'],
      ...['conversation.stop', 'executions.stop'],
      ...['conversationCloud.stop', 'cloud.stop', 'sync.stop'],
    ]);
    // The lock is a file in the project, and it has to be gone by the time `close` resolves.
    expect(await readdir(join(directory, '.sylvent'))).not.toContain('host.lock');
  });

  test('leave the folder free whichever of them fails, and every stop after it', async () => {
    const steps = ['terminals', 'cloud.initialize', 'externalChat', 'executions.recover'];
    // All rounds use the same folder, so a lock left behind by one would make the next fail with
    // another error than its own.
    for (const faulty of [...steps, 'dshRuntime']) {
      const makers = playServices((step) => {
        // A maker throws at once, whereas a member rejects, because the proxy hands out async
        // functions. Both ways of failing have to end in the same clean-up.
        if (step === faulty || /\.(?:stop|close)$/.test(step)) throw new Error(step);
      });
      await expect(openFirst({ makers })).rejects.toThrow(faulty);
    }
    await openFirst();
  });

  test('leave the folder free when one of them hangs, and the host is stopped', async () => {
    const reached = Promise.withResolvers<void>();
    const makers = playServices((step) => {
      if (step === 'executions.recover') reached.resolve();
      // The stop hangs too, so `close` cannot finish by waiting for it and has to give up, here
      // after 50 ms.
      if (/^executions\.(?:recover|stop)$/.test(step)) return new Promise(() => {});
    });
    const projects = createSwitch({ makers, patienceMs: 50 });
    const opening = projects.open();
    // The opening is rejected while `close` is still being awaited; without a handler by then,
    // Node would report an unhandled rejection.
    opening.catch(() => {});
    // Closing any earlier would interrupt another step than the one that hangs.
    await reached.promise;
    await projects.close();
    await expect(opening).rejects.toMatchObject({ code: 'E_STOPPED' });
    await openFirst();
  });

  test('need not be all ready when a window waits for the project', async () => {
    const makers = playServices((step) => {
      if (step === 'dshRuntime.syncProject') return new Promise(() => {});
    });
    const stages: string[] = [];
    const onStage = (stage: string) => stages.push(stage);
    // `syncProject` never settles, so this line is only passed if `open` does not wait for it.
    await openFirst({ makers, onStage, deferBackgroundWork: true });
    expect(stages.at(-1)).toBe('recover-state');
  });

  test('act for whoever is signed in', async () => {
    const { vontrel } = services;
    const account = { id: '1', name: 'Ann', slug: 'ann', role: null, image: null };
    const session = { name: 'sid', value: 'secret' };
    const record = { account, session, connectedAt: '2026-01-01T00:00:00.000Z', expiresAt: null };
    const context = await vontrel.serviceContext();
    await vontrel.save(record, context);
    const projects = await openFirst();
    const { research } = projects.space;
    // The identifier is the slug of the account, not its id.
    expect(research.human()).toEqual({ kind: 'human', name: 'Ann', identifier: 'ann' });
    await vontrel.clearSession(context);
    // With the session gone the same `research` object must fall back to its local user, without
    // the project being opened again.
    await projects.followAccount();
    expect(research.human()).toEqual({ kind: 'human', name: research.user });
  });

  test('find the folder as an agent needs it, without what a crash left behind', async () => {
    await (await openFirst()).close();
    const hidden = join(directory, '.sylvent');
    // Stands for a folder that lacks a part, next to a half-written file and a folder in staging.
    // Opening has to restore the first, remove the second and keep the third.
    await rm(join(hidden, 'private'), { recursive: true });
    await writeFile(join(hidden, 'staging/.incoming.1.tmp'), 'half a file');
    await mkdir(join(hidden, 'staging/before-1'));
    await openFirst();
    expect(await readdir(join(hidden, 'staging'))).toEqual(['before-1']);
    expect(await readdir(hidden)).toEqual(
      expect.arrayContaining(['private', 'ephemeral-conversations']),
    );
  });
});

describe('another project', () => {
  test('takes the place of the open one, with its tools', async () => {
    const projects = await openFirst({ makers: playServices(() => {}) });
    projects.connect(4179);
    const target = join(home, 'second');
    await mkdir(target);

    await expect(projects.openProject(target)).rejects.toThrow(
      `这里还不是 Sylvent 项目：${target}`,
    );
    // Not awaited yet, so that the next request arrives in the middle of the switch and is
    // refused.
    const change = projects.openProject(target, { create: true });
    await expect(projects.openProject(home, { create: true })).rejects.toThrow('正在切换项目');
    expect(projects.isSwitching).toBe(true);
    expect(await change).toEqual({ directory: target });

    expect(projects.isSwitching).toBe(false);
    expect(projects.space.directory).toBe(target);
    // The port was given to the switch before the change, and the services of the new project must
    // learn of it without another `connect`.
    expect(projects.space.conversation?.canvasUrl).toBe('http://127.0.0.1:4179/api/agent/canvas');
    const recent = JSON.parse(await readFile(join(home, '.sylvent/projects.json'), 'utf8'));
    // The project opened last comes first, and the one before stays in the list.
    expect(recent.projects).toMatchObject([{ directory: target, name: 'second' }, { directory }]);
    await openFirst(); // the one before is free
  });

  test('leaves the open one in place when it cannot be opened', async () => {
    let dispatches = 0;
    const makers = playServices((step) => {
      if (step === 'conversation.dispatch') dispatches++;
    });
    const other = join(home, 'other');
    await mkdir(other);
    // A second switch holds `other`, so its lock is what stops the first one.
    await openFirst({ directory: other });
    const projects = await openFirst({ makers });
    projects.connect(4179);
    await expect(projects.openProject(other)).rejects.toMatchObject({ code: 'E_LOCKED' });
    expect(projects.space.directory).toBe(directory);
    // Opening and connecting account for one dispatch, as in the first test; the other shows that
    // the open project was set going again after the refusal.
    expect(dispatches).toBe(2);
  });

  test('is refused while something goes on in the open one', async () => {
    const projects = await openFirst({ makers: playServices(() => {}) });
    const busy = '还有对话或实验在进行，先停止再切换项目。';
    const linking = '正在调整外部项目关联，请等当前操作结束再切换项目。';
    const queued = { attempts: [{ status: 'queued' satisfies RunStatus }] };
    // `active` and `changing` are read as values, `waiting` and `list` are called, hence the
    // functions in their rows.
    for (const [name, member, state, message] of [
      ['conversation', 'active', { id: '1' }, busy],
      ['conversation', 'waiting', async () => [{}], busy],
      ['executions', 'list', async () => [queued], busy],
      ['externalChat', 'changing', true, linking],
    ] as const) {
      const service = projects.space[name] as unknown as Record<string, unknown>;
      const calm = service[member];
      service[member] = state;
      await expect(projects.openProject(home, { create: true })).rejects.toThrow(message);
      // Put back before the next row, or the first obstacle would go on refusing and hide the
      // others.
      service[member] = calm;
    }
    expect(projects.isSwitching).toBe(false);
    // Five refusals or none, the switch must remain usable; naming the folder that is already open
    // needs no `create`.
    expect(await projects.openProject(directory)).toEqual({ directory });
  });
});

describe('a new project', () => {
  const parent = () => join(home, 'Documents/Sylvent');

  test('begins with the first message of its conversation', async () => {
    const paper = join(home, '论文 `1`.pdf');
    await writeFile(paper, '%PDF-');
    const messages: unknown[] = [];
    const projects = await openFirst({
      startChatRun: async (message) => {
        // The message may only go out once the switch is over. `projects` is assigned by then, as
        // nothing is sent before `createProject`.
        expect(projects.isSwitching).toBe(false);
        messages.push(message);
      },
    });
    const starter = { kind: 'paper-file', filePath: paper, uiLanguage: 'en-US' };
    const created = await projects.createProject({ parent: parent(), starter });
    expect(created).toEqual({ directory: join(parent(), '未命名研究') });
    // The request quotes the path in backticks, so those in the file name become `_`; the space
    // may stay. The project has no name in the request and gets the default one, and 'en-US' is
    // narrowed to 'en'.
    const path = 'uploads/论文 _1_.pdf';
    expect(messages).toEqual([
      { request: `附上文件：\`${path}\``, operation: { kind: 'import-paper' }, uiLanguage: 'en' },
    ]);
    expect(await readFile(join(created.directory, path), 'utf8')).toBe('%PDF-');
  });

  test('stays when its first message cannot be sent', async () => {
    // `createSwitch` passes null for `startChatRun`, so there is nothing to send the message with.
    // The project is kept and opened all the same, and the failure is returned beside its
    // directory instead of thrown.
    const projects = await openFirst();
    const request = { parent: parent(), name: 'a', starter: { kind: 'paper-url', url: 'x' } };
    const created = await projects.createProject(request);
    expect(created).toEqual({
      directory: join(parent(), 'a'),
      starterError: '对话在这个版本中还不可用。',
    });
    expect(projects.space.directory).toBe(created.directory);
  });

  test('is refused before anything is made of it', async () => {
    const projects = await openFirst();
    const source = join(home, 'source');
    await mkdir(join(source, 'inside'), { recursive: true });
    // Rows differ in what is looked at first. '/x.txt' is refused for its kind though it does not
    // exist either, while '/x.PDF' passes that check in capitals and fails for being absent. A
    // folder may not receive a project inside itself, nor be used as a source when it is a project
    // already.
    const refusals = [
      [{ parent: home, name: 'source' }, `目录已存在：${source}`],
      [
        { parent: home, name: 'a', cloudAccount: { site: 'x' } },
        '账号已变化，请核对私有云同步选项后重试。',
      ],
      [
        {
          parent: join(source, 'inside'),
          name: 'a',
          starter: { kind: 'folder', folderPath: source },
        },
        '新项目不能建在来源目录内部，请更换保存位置或项目名称。',
      ],
      [
        { parent: home, name: 'a', starter: { kind: 'folder', folderPath: directory } },
        `「${directory}」已经是 Sylvent 项目，用“打开项目”打开它。`,
      ],
      [{ parent: home, name: 'a', starter: { kind: 'folder' } }, '目录不存在：'],
      [
        { parent: home, name: 'a', starter: { kind: 'paper-file', filePath: '/x.txt' } },
        '请选择 PDF 论文文件。',
      ],
      [
        { parent: home, name: 'a', starter: { kind: 'paper-file', filePath: '/x.PDF' } },
        '文件不存在：/x.PDF',
      ],
      [
        { parent: home, name: 'a', starter: { kind: 'paper-url', url: ' ' } },
        '请输入论文链接、arXiv 或 DOI。',
      ],
    ] as const;
    for (const [request, message] of refusals) {
      await expect(projects.createProject(request)).rejects.toThrow(message);
    }
    expect(projects.space.directory).toBe(directory);
    // The rows with `home` as parent would have left their folder `a` here if making it had begun
    // before the checks.
    expect(await readdir(home)).not.toContain('a');
  });
});
