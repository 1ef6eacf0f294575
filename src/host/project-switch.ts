import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';
import type { OpenedProject } from '#api/projects';
import { failure, messageOf } from '#base/failure';
import { createSerialQueue } from '#base/serial-queue';
import { projectManifest } from '#research/projects';
import { isActiveRun } from '#rules/presentation/run-view';
import { browserScope } from './browser-scope.ts';
import { present } from './present.ts';
import {
  initializeProject,
  type NewProjectRequest,
  planProject,
} from './project-switch/new-project.ts';
import { type OpenSpace, openSpace, type SpaceOptions } from './project-switch/open-space.ts';
import { identifyResearch } from './project-switch/project-account.ts';
import { type FirstTurn, makeFirstTurn } from './project-switch/starters.ts';
import type { InitialAccount, ProjectSpace } from './services.ts';

export interface ProjectSwitchOptions extends SpaceOptions {
  /** The project that is opened first. */
  readonly directory: string;
  /** Where new projects are made unless the user picks another place. */
  readonly projectsDirectory?: string;
  /** Sends the first message of a new project. */
  readonly startChatRun: ((message: FirstTurn) => Promise<unknown>) | null;
}

interface Change {
  /** Runs while the present project is still open: when it fails, nothing has changed. */
  readonly prepare?: () => Promise<void>;
  readonly initialAccount?: InitialAccount;
}

const switching = '正在切换项目，稍后再试。';

/** The one project that a host has open, and how another takes its place. */
export class ProjectSwitch {
  readonly projectsDirectory: string;
  readonly #options: ProjectSwitchOptions;
  readonly #inTurn = createSerialQueue();
  readonly #stopping = new AbortController();
  #directory: string;
  #opened: OpenSpace | null = null;
  #isSwitching = false;
  #port: number | null = null;

  constructor(options: ProjectSwitchOptions) {
    const { directory, projectsDirectory = join(homedir(), 'Documents/Sylvent') } = options;
    this.projectsDirectory = projectsDirectory;
    this.#options = options;
    this.#directory = directory;
  }

  /** The services of the open project. Whoever waits compares it afterwards. */
  get space(): ProjectSpace {
    if (this.#opened) return this.#opened.space;
    const message = this.#isSwitching ? switching : '没有打开的项目，请重新启动 Sylvent。';
    throw failure('E_INPUT', message, { status: 503 });
  }

  get isSwitching(): boolean {
    return this.#isSwitching;
  }

  open(initialAccount?: InitialAccount): Promise<void> {
    return this.#inTurn(() => this.#open(this.#directory, initialAccount));
  }

  /** For good, also while a project is being opened. */
  close(): Promise<void> {
    this.#stopping.abort(failure('E_STOPPED', '工作台已停止。'));
    return this.#inTurn(() => this.#close());
  }

  /** Tells the services at which port of this computer agents find their tools. */
  connect(port: number): void {
    this.#port = port;
    this.#connect();
  }

  /** To be called when somebody has signed in or out. */
  async followAccount(): Promise<void> {
    const { space } = this;
    const account = await identifyResearch(space, this.#options.services.vontrel);
    if (space !== this.#opened?.space) return;
    this.#options.browser?.setScope(space.directory, browserScope(account));
  }

  /** Keeps the project folder in step with the research; never fails. */
  async queueWorkingTreeSync(): Promise<void> {
    await this.#opened?.upkeep.queue();
  }

  async openProject(target: unknown, { create = false } = {}): Promise<OpenedProject> {
    if (typeof target !== 'string' || !isAbsolute(target)) throw refusal('请选择项目目录。');
    const directory = resolve(target);
    if (directory === this.#opened?.space.directory) return { directory };
    const found = await stat(directory).catch(() => null);
    if (!found?.isDirectory()) throw refusal(`目录不存在：${target}`);
    const isProject = await projectManifest(directory);
    if (!isProject && !create) throw refusal(`这里还不是 Sylvent 项目：${target}`);
    const { environment } = this.#options;
    const prepare = isProject ? undefined : () => initializeProject(directory, { environment });
    return this.switchProject(directory, { prepare });
  }

  /** Makes a new project and opens it. It stays when what it was to begin with cannot start. */
  async createProject(request: NewProjectRequest): Promise<OpenedProject> {
    const { environment, services } = this.#options;
    const { projectsDirectory } = this;
    const place = { environment, vontrel: services.vontrel, projectsDirectory };
    const { directory, create, initialAccount } = await planProject(request, place);
    const opened = await this.switchProject(directory, { prepare: create, initialAccount });
    return { ...opened, ...(await this.bootstrapStarter(request.starter)) };
  }

  async bootstrapStarter(starter: unknown): Promise<{ starterError?: string }> {
    try {
      const message = await makeFirstTurn(starter, this.space.directory);
      if (message) await present(this.#options.startChatRun, '对话')(message);
      return {};
    } catch (error) {
      return { starterError: messageOf(error) };
    }
  }

  /** Puts another project in the place of the open one, which comes back when that fails. */
  async switchProject(
    directory: string,
    { prepare, initialAccount }: Change = {},
  ): Promise<OpenedProject> {
    if (this.#isSwitching) throw refusal(switching);
    this.#isSwitching = true;
    try {
      if (this.#opened) await assertIdle(this.#opened.space);
      await prepare?.();
      await this.#inTurn(() => this.#replace(directory, initialAccount));
      return { directory };
    } finally {
      this.#isSwitching = false;
    }
  }

  async #replace(directory: string, initialAccount?: InitialAccount): Promise<void> {
    const previous = this.#directory;
    await this.#close().catch(() => {}); // it is closed nevertheless
    try {
      await this.#open(directory, initialAccount);
    } catch (error) {
      await this.#open(previous).catch(() => {}); // why the other did not open is what counts
      throw error;
    }
  }

  async #open(directory: string, initialAccount?: InitialAccount): Promise<void> {
    const { signal } = this.#stopping;
    signal.throwIfAborted();
    const opening = { ...this.#options, initialAccount, signal };
    // What goes on in a project must not act for whoever happened to ask for its opening
    this.#opened = await this.#options.services.vontrel.withoutServiceContext(() =>
      openSpace(directory, opening),
    );
    this.#directory = directory;
    this.#connect();
  }

  async #close(): Promise<void> {
    const opened = this.#opened;
    this.#opened = null;
    await opened?.close();
  }

  #connect(): void {
    if (!this.#opened || this.#port === null) return;
    const { conversation, executions } = this.#opened.space;
    const tools = `http://127.0.0.1:${this.#port}/api/agent`;
    if (executions) executions.computeUrl = `${tools}/compute`;
    if (conversation) {
      conversation.canvasUrl = `${tools}/canvas`;
      conversation.dispatch();
    }
    this.#options.services.remoteExecutor?.refresh().catch(() => {}); // it tries again by itself
  }
}

/** What runs would be lost, for it belongs to the project that closes. */
async function assertIdle({ conversation, executions, externalChat }: ProjectSpace): Promise<void> {
  const isBusy =
    conversation?.active ||
    (await conversation?.waiting())?.length ||
    (await executions?.list({ includeArchived: true }))?.some(({ attempts }) =>
      attempts.some(isActiveRun),
    );
  if (isBusy) throw refusal('还有对话或实验在进行，先停止再切换项目。');
  if (externalChat?.changing) throw refusal('正在调整外部项目关联，请等当前操作结束再切换项目。');
}

function refusal(message: string): Error {
  return failure('E_INPUT', message);
}
