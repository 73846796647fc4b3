import { configuration } from '#main/base/platform'
import { requestBy, type Way } from '#main/programs/network'
import { resolveModel } from '../models.ts'
import type { RouterRecord } from '../record.ts'
import { createRouterBridge } from './bridge.ts'

/** What the bridge asks of the application; each answer may be another one the next time. */
export interface BridgeHost {
  /** How a request to the service goes out; null when its route is closed. */
  way(): Promise<Way | null>
  key(): Promise<string>
  /** Another key than the one that the service refused. */
  refreshKey(refused: string): Promise<string>
  /** The service has answered a turn. */
  onTurn(): void
}

/** What the application has told the bridge in advance. */
export interface BridgeView extends Pick<RouterRecord, 'baseUrl' | 'model' | 'status'> {
  /** The local token, which every caller has to show; empty when there is none. */
  token: string
}

/** What the application does with the bridge, wherever it runs. */
export interface HostedBridge {
  /** Rejects with the system's error when the port cannot be had. */
  listen(port: number): Promise<void>
  /** 0 while it is closed. */
  port(): number
  close(): Promise<void>
  /** Tells it what the view says now; one that runs in this thread looks for itself. */
  show?(): Promise<void>
}

export const createHostedBridge = ({ way, key, refreshKey, onTurn }: BridgeHost, view: () => BridgeView) =>
  createRouterBridge({
    token: () => view().token,
    upstream: () => view().baseUrl,
    way,
    request: requestBy,
    key,
    refreshKey,
    model: (requested) => resolveModel(view(), requested),
    listModels: () => view().status.models,
    onTurn,
    claudeOnly: process.env.YELTO_ROUTER_ANY_CLIENT !== '1',
    userAgent: `YeltoCode/${configuration.version} router-bridge`,
  }) satisfies HostedBridge
