/*
 * Builds a host out of its services, models, project switch and HTTP server, and runs it from
 * `start` to `stop`. Requests reach the server, which reads the parts of this object when they
 * arrive. The project switch reports changes and closings back, upon which snapshots are dropped
 * and chat streams closed. The work counts combine what the open project does with the tasks of
 * the remote executor.
 */
import { basename, dirname, join } from 'node:path';
import { runSteps } from '#base/run-steps';
import { createErrorLog, type ErrorLog } from '#config/error-log';
import { type Environment, userSettingsPath } from '#config/user-paths';
import { ChatStreams } from '#host/chat-stream';
import { ProjectSwitch } from '#host/project-switch';
import type { ProjectSpace, SpeechHub } from '#host/services';
import { createSharedHostServices, type SharedHostServices } from '#host/shared-services';
import { Snapshots } from '#host/snapshot';
import type { Studio, StudioOptions } from '#host/studio';
import { ModelCatalog } from '#models/model-catalog';
import { findSpace } from './find-space.ts';
import type { FirstProject } from './first-project.ts';
import { followAnswers } from './follow-answers.ts';
import { createHttpServer } from './http-server.ts';
import { addRemoteTasks, countActiveWork, countLiveWork, type WorkCount } from './work-count.ts';

/** The host of one open project at a time. It answers once its `server` listens. */
export class StudioServer implements Studio {
  readonly options: StudioOptions;
  readonly environment: Environment;
  readonly services: SharedHostServices;
  readonly errorLog: ErrorLog;
  readonly models: ModelCatalog;
  readonly projects: ProjectSwitch;
  readonly speech: SpeechHub | null = null;
  readonly chatStreams = new ChatStreams();
  /**
   * Field initializers run before the constructor's body, so services and projects are not set yet
   * when `this` is handed over here and to the server below.
   */
  readonly snapshots = new Snapshots(this);
  readonly server = createHttpServer(this);
  missingProject: Studio['missingProject'];
  /**
   * Has to stand below `server`, as fields are set from top to bottom.
   */
  readonly #awaitAnswers = followAnswers(this.server);
  /**
   * Does nothing until `start` subscribes, so `stop` can call it at any time.
   */
  #endAccountNews = () => {};
  #stopping: Promise<void> | null = null;

  constructor(options: StudioOptions, { directory, missingProject }: FirstProject) {
    const { environment = process.env, sharedServices } = options;
    // Services that were passed in belong to the caller; `stop` closes only those created here.
    const services = sharedServices ?? createSharedHostServices({ environment });
    this.options = options;
    this.environment = environment;
    this.services = services;
    this.missingProject = missingProject;
    this.errorLog = createErrorLog({
      directory: join(dirname(userSettingsPath(environment)), 'logs'),
    });
    this.models = new ModelCatalog(services);
    // The named values follow the spread so that they win over options of the same name.
    this.projects = new ProjectSwitch({
      ...options,
      environment,
      services,
      directory,
      startChatRun: null,
      onChange: () => this.snapshots.drop(),
      onClosing: () => {
        this.snapshots.dropAll();
        this.chatStreams.closeAll();
      },
    });
  }

  get space(): ProjectSpace {
    return this.projects.space;
  }

  /**
   * An empty name in the manifest counts as none: a project in `/work/demo` is then called `demo`.
   */
  get projectName(): string {
    const { research, directory } = this.space;
    return research.context.manifest.name || basename(directory);
  }

  /** Opens the project, or leaves nothing behind. */
  async start(): Promise<void> {
    this.models.start();
    // Subscribes before the project opens, so that a change of account during the opening is
    // followed, too.
    this.#endAccountNews = this.services.vontrel.subscribeAccount(() =>
      this.projects.followAccount(),
    );
    try {
      await this.projects.open(this.options.initialAccount);
    } catch (error) {
      // Undoes the whole start, the server included. As `stop` runs once, a later `start` on this
      // object would not be undone by it.
      await this.stop().catch(() => {}); // why it could not be opened is what counts
      throw error;
    }
  }

  /** Also ends an opening. What fails here holds up nothing of the rest. */
  stop(): Promise<void> {
    // Repeated calls share one promise. The order matters: chat streams end before the wait for
    // answers, which they would otherwise hold up until its timeout, and the project and services
    // close after it, because answers under way may still use them. Connections that remain are
    // cut last.
    this.#stopping ??= runSteps([
      () => this.server.close(), // takes no new connections
      () => this.chatStreams.closeAll(), // which would never end
      () => this.#awaitAnswers(),
      () => this.models.stop(),
      () => this.#endAccountNews(),
      () => this.projects.close(),
      () => this.speech?.close(),
      () => !this.options.sharedServices && this.services.close(),
      () => this.server.closeAllConnections(),
    ]);
    return this.#stopping;
  }

  /**
   * Without an open project, or during a switch, the space is empty and the counts are zero.
   */
  localLiveWork(): WorkCount {
    return countLiveWork(findSpace(this));
  }

  localActiveWork(): Promise<WorkCount> {
    return countActiveWork(findSpace(this));
  }

  liveWork(): WorkCount {
    return addRemoteTasks(this.localLiveWork(), this.#countRemoteTasks());
  }

  async activeWork(): Promise<WorkCount> {
    return addRemoteTasks(await this.localActiveWork(), this.#countRemoteTasks());
  }

  /**
   * Zero where there is no remote executor.
   */
  #countRemoteTasks(): number {
    return this.services.remoteExecutor?.view().activeTaskCount ?? 0;
  }
}
