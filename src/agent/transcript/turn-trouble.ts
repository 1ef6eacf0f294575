import {
  type ApiDiagnostic,
  apiDiagnosticText,
  readBridgeDiagnostic,
} from '#config/api-diagnostics';
import type { ReconnectState } from '#rules/presentation/transcript-view';
import { agentErrorText, parseReconnecting, type ReconnectNotice } from './failure-texts.ts';
import type { TranscriptEvent } from './transcript-events.ts';

export interface TroubleOptions {
  /** Of the service behind the chat bridge: only its diagnoses are believed. */
  readonly bridgeOrigin?: string | null | undefined;
  readonly maxNetworkReconnects?: number;
}

export type FailureEvent = Extract<TranscriptEvent, { type: 'error' | 'turn.failed' }>;

/** How often an agent may find the network missing, without progress in between. */
export const maxNetworkReconnects = 3;

/** What keeps an agent from its turn; once the turn goes on, all of it is forgotten. */
export class TurnTrouble {
  /** For the user; `lastRawError` has the agent's own words. */
  agentError: string | null = null;
  lastRawError: string | null = null;
  modelDiagnostic: ApiDiagnostic | null = null;
  reconnecting: ReconnectState | null = null;
  networkReconnects = 0;
  reconnectExhausted = false;
  readonly bridgeOrigin: string | null;
  readonly maxNetworkReconnects: number;

  constructor(options: TroubleOptions) {
    this.bridgeOrigin = options.bridgeOrigin ?? null;
    this.maxNetworkReconnects = options.maxNetworkReconnects ?? maxNetworkReconnects;
  }

  protected takeFailure(event: FailureEvent, time?: string): 'taken' | 'reconnecting' {
    const message = messageOf(event);
    const notice = event.type === 'error' ? parseReconnecting(message) : null;
    const diagnostic = this.#diagnosisIn(message);
    const isGoingOn = notice !== null || this.reconnecting !== null;
    this.modelDiagnostic = diagnostic ?? (isGoingOn ? this.modelDiagnostic : null);
    this.agentError = diagnostic ? apiDiagnosticText(diagnostic) : agentErrorText(message);
    this.lastRawError = message || null;
    if (notice) this.reconnecting = this.#reconnectState(notice, time);
    else if (event.type === 'turn.failed') this.reconnecting = null;
    return notice ? 'reconnecting' : 'taken';
  }

  protected forgetTrouble(): void {
    this.agentError = null;
    this.lastRawError = null;
    this.modelDiagnostic = null;
    this.reconnecting = null;
    this.networkReconnects = 0;
    this.reconnectExhausted = false;
  }

  /** A model can write what looks like a diagnosis; the address of the service gives it away. */
  #diagnosisIn(message: string): ApiDiagnostic | null {
    const diagnostic = readBridgeDiagnostic(message);
    return diagnostic?.origin === this.bridgeOrigin ? diagnostic : null;
  }

  /** The agent counts its tries to reach the model, but not how often there is no network. */
  #reconnectState(
    { waitingForNetwork, attempt, max }: ReconnectNotice,
    time?: string,
  ): ReconnectState | null {
    if (waitingForNetwork) this.networkReconnects++;
    if (waitingForNetwork && this.networkReconnects > this.maxNetworkReconnects) {
      this.reconnectExhausted = true;
      return null;
    }
    const limit = max ?? this.maxNetworkReconnects;
    return {
      attempt: attempt ?? this.networkReconnects,
      max: Number.isFinite(limit) ? limit : null,
      waitingForNetwork,
      ...(time && { updatedAt: time }),
    };
  }
}

function messageOf({ error, message }: { error?: unknown; message?: unknown }): string {
  const text = (error as { message?: unknown } | null | undefined)?.message ?? message;
  return typeof text === 'string' ? text : '';
}
