/*
 * Joins the handlers of all areas into one ordered list, with placeholders between them for whole
 * path prefixes. The order carries meaning: a placeholder takes every path under its prefix, so a
 * real route below the same prefix has to stand before it. `/api/conversations/`, for example,
 * comes after `conversationRoutes` and gets only what those leave.
 */
import { present } from './present.ts';
import { any, type Route } from './router.ts';
import { activityRoutes } from './routes/activity.ts';
import { boardRoutes } from './routes/board.ts';
import { cardRoutes } from './routes/cards.ts';
import { connectionRoutes } from './routes/connection.ts';
import { conversationRoutes } from './routes/conversations.ts';
import { diagnosticRoutes } from './routes/diagnostics.ts';
import { materialRoutes } from './routes/materials.ts';
import { projectRoutes } from './routes/projects.ts';
import { publicResearchRoutes } from './routes/public-research.ts';
import { revealRoutes } from './routes/reveal.ts';
import { searchRoutes } from './routes/search.ts';
import { serviceRoutes } from './routes/services.ts';
import { settingRoutes } from './routes/settings.ts';
import { stateRoutes } from './routes/state.ts';
import { uploadRoutes } from './routes/uploads.ts';

/**
 * Everything that can be asked of a host; the first route that takes a request answers it. What none
 * takes goes to a plugin, or finds a file of the pages.
 */
export const routes: readonly Route[] = [
  unbuilt('/api/browser', '浏览器'),
  unbuilt('/api/terminals', '终端'),
  unbuilt('/api/workspace/', '项目文件'),
  unbuilt('/api/feature-packs', '拓展包'),
  unbuilt('/api/app-notifications', '通知'),
  unbuilt('/api/manuscripts', '文稿'),
  unbuilt('/api/agent/', '智能体工具'),
  unbuilt('/vontrel/callback', '账号登录'),
  unbuilt('/site/api/', '网站连接'),
  ...stateRoutes,
  ...activityRoutes,
  unbuilt('/api/external-chat', '外部对话'),
  unbuilt('/api/conversation/history', '外部对话'),
  unbuilt('/api/sandbox/', '沙盒设置'),
  ...diagnosticRoutes,
  unbuilt('/api/feedback', '反馈'),
  ...revealRoutes,
  ...settingRoutes,
  unbuilt('/api/compute', '算力'),
  unbuilt('/api/sync', '同步'),
  unbuilt('/api/publish', '发布'),
  ...uploadRoutes,
  ...materialRoutes,
  ...boardRoutes,
  ...conversationRoutes,
  ...cardRoutes,
  ...publicResearchRoutes,
  ...projectRoutes,
  ...connectionRoutes,
  ...serviceRoutes,
  ...searchRoutes,
  unbuilt('/api/runs', '对话'),
  unbuilt('/api/conversations/', '对话'),
  unbuilt('/api/remote-control', '远程控制'),
  unbuilt('/api/vontrel', '账号'),
  unbuilt('/api/literature', '文献检索'),
  unbuilt('/api/plugins', '插件'),
  unbuilt('/api/experiments', '实验'),
];

/** Every path that begins so waits for its service. */
function unbuilt(path: string, service: string): Route {
  // The star also matches nothing, and `any` sets no method. So `/api/runs` takes `/api/runs`,
  // `/api/runs/7` and even `/api/runs-old`, for reading and writing alike. A prefix that ends in a
  // slash is narrower: `/api/agent/` lets `/api/agents` go on to the later routes.
  return any(`${path}*`, () => present(null, service));
}
