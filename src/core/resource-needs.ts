/*
 * Decides before a run starts whether its estimated needs can be met, and words the refusal if
 * not. With targets, one that is large enough settles it and this computer is not measured;
 * without, the needs are held against what the computer has free now. Unknown amounts never refuse
 * a run.
 */
import { type LocalResources, localResources } from './resource-needs/local-resources.ts';
import type { ResourceNeeds } from './resource-needs/needs.ts';
import { type SpecifiedTarget, shortfalls, specsOf } from './resource-needs/specs.ts';

export { describeNeeds, type ResourceNeeds, readNeeds } from './resource-needs/needs.ts';
export { checkSpecs, type SpecifiedTarget, type Specs } from './resource-needs/specs.ts';
export { type LocalResources, localResources, shortfalls, specsOf };

export interface BeforeStartOptions {
  readonly environment: Readonly<Record<string, string | undefined>>;
  readonly directory: string;
  /** The machines that the run may use; without any it stays on this computer. */
  readonly targets?: readonly SpecifiedTarget[];
}

/** Why a run may not start; null when its needs are met, or when nobody can tell. */
export async function checkBeforeStart(
  needs: ResourceNeeds | null,
  { environment, directory, targets = [] }: BeforeStartOptions,
): Promise<string | null> {
  if (!needs) return null;
  const refusal =
    targets.length > 0
      ? refuseTargets(needs, targets)
      : refuseHere(needs, await localResources(environment, directory));
  const advice = '请缩小规模，或在任务书里授权已登记的远程算力，或请人在算力页添加够用的机器。';
  // Null passes through as it is. The advice ends either refusal, which is why the one for this
  // computer closes with a comma.
  return refusal && refusal + advice;
}

function refuseTargets(needs: ResourceNeeds, targets: readonly SpecifiedTarget[]): string | null {
  const details: string[] = [];
  for (const target of targets) {
    // A target of which nothing is known has no shortfalls, so it ends the search just as a large
    // enough one does.
    const missing = shortfalls(needs, specsOf(target) ?? {});
    if (missing.length === 0) return null;
    details.push(`${target.name}（${missing.join('，')}）`);
  }
  return `资源预估超出授权的算力目标：${details.join('；')}。`;
}

function refuseHere(needs: ResourceNeeds, local: LocalResources): string | null {
  const { memoryAvailableGb: available, memorySafetyLineGb: line, diskFreeGb: diskGb } = local;
  // Memory is held against the safety line and not against what is free: with 10 GB free and a
  // line of 8, a need of 8.1 is refused. The other amounts go through the comparison used for
  // targets, which knows the free disk as diskGb.
  const { memoryGb = 0, ...others } = needs;
  const details = shortfalls(others, { ...local, diskGb });
  if (memoryGb > line) {
    const now = `这台电脑现在可用约 ${available} GB，安全线 ${line} GB`;
    details.unshift(`预估需要内存 ${memoryGb} GB，${now}`);
  }
  return details.length > 0 ? `这台电脑不够（${details.join('；')}），不在本机开跑，` : null;
}
