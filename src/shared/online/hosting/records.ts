export interface HostedApp {
  name: string
  /** "static" is served by the proxy itself; a "worker" has no port for the web. */
  kind: 'web' | 'static' | 'worker'
  runtime: 'static' | 'node' | 'python' | 'docker'
  /** Docker's word for the container, "missing" without one, "stopped" when the user stopped it. */
  state: string
  /** Null for a worker. */
  url: string | null
  domains: string[]
  release: string
  port: number | null
  /** Seconds since the epoch. */
  updatedAt: number
  /** Where a rollback leads. */
  previous: string | null
  addons: string[]
  /** The project's folder on the computer that published it; nothing where an earlier version did. */
  source?: string | null
  /** Names of the variables that are still as a publication has set them; earlier scripts don't tell. */
  publishedVariables?: string[]
  /** What the user should know of an action that has just been done. */
  notice?: string
}

export interface DeployResult {
  app: HostedApp
  notice?: string
  /** Names of the variables that are on the server as in the project's `.env` files. */
  envKeys?: string[]
  /** Those that have another value on the server, and keep it. */
  envKept?: string[]
  /** Files and variables that stayed behind, and that the application may miss. */
  left?: string[]
  files: number
  bytes: number
}

/** What the last check of a server found. */
export interface ServerRuntime {
  state: 'unknown' | 'missing' | 'outdated' | 'ready' | 'unreachable'
  version?: number
  domain?: string
  memoryMb?: number
  diskFreeGb?: number
  error?: string
  checkedAt?: number
}

/** A rented server, as the cloud tells it. Prices are in kopecks. */
export interface RentedServer {
  serviceId: string
  planName: string
  cpu: number
  memoryMb: number
  diskGb: number
  location: string
  billingMode: BillingMode
  monthlyPrice: number
  hourlyPrice: number
  fundedThrough: string | null
  deleteAfter: string | null
  autoRenew: boolean
  powerState: string
}

export type BillingMode = 'hourly' | 'monthly'

export interface HostingServer {
  id: string
  source: 'own' | 'cloud'
  name: string
  /** Null while the cloud has given no address. */
  host: string | null
  port: number
  user: string
  /** Of a rented server as the cloud gives it; an own one is always "ready". */
  status: string
  appsDomain: string | null
  /** No real machine stands behind it. */
  simulated?: boolean
  cloud?: RentedServer
  runtime: ServerRuntime
  apps: HostedApp[]
}

export interface HostingJob {
  id: string
  kind: 'prepare' | 'deploy'
  serverId: string
  app?: string
  root?: string
  /** The agent that started it. */
  by?: string
  startedAt: number
  lines: string[]
  state: 'running' | 'done' | 'failed'
  error?: string
  result?: DeployResult
}

/** Sent on every change of a job. */
export interface HostingProgress
  extends Pick<HostingJob, 'kind' | 'serverId' | 'app' | 'by' | 'state' | 'error' | 'result'> {
  jobId: string
  /** Only with new lines; several of them are one text. */
  line?: string
}

export interface HostingCloudState {
  /** "absent": this build knows no cloud. */
  state: 'ok' | 'signed-out' | 'prelaunch' | 'unavailable' | 'absent'
  error?: string
  /** It has said nothing yet in this run: nobody knows whether the user has servers there. */
  hidesServers?: true
  mode?: string
  salesOpen?: boolean
  email?: string
  /** `available` is in kopecks. */
  wallet?: { available: number }
}

export interface HostingSnapshot {
  cloud: HostingCloudState
  /** Rented ones first. */
  servers: HostingServer[]
  /** The application's own key, which a server must know. */
  publicKey: string | null
  sshAvailable: boolean
  /** Newest first. */
  jobs: HostingJob[]
}

export interface HostingPrice {
  monthlyPrice: number
  hourlyPrice: number
}

export interface HostingPlan extends HostingPrice {
  id: string
  name: string
  cpu: number
  memoryMb: number
  diskGb: number
  locations: string[]
  /** By location, where it differs. */
  prices?: Record<string, HostingPrice>
}

export type HostingCheckout =
  | { kind: 'order'; serviceId: string }
  | { kind: 'payment'; paymentId: string; amount: number; confirmationUrl: string; sandbox: boolean }

export type HostedAppAction = 'start' | 'stop' | 'restart' | 'remove' | 'rollback'
export type RentedServerAction = 'start' | 'stop' | 'reboot' | 'cancel_renewal' | 'enable_renewal' | 'delete'

export interface DeployRequest {
  serverId: string
  root: string
  name?: string
  /** False leaves the variables of the project's `.env` files at home. */
  syncEnv?: boolean
  /** The user wants it in place of an application that came from another folder. */
  replace?: boolean
}

export interface OrderRequest {
  planId: string
  billingMode: BillingMode
  location: string
  hostname: string
}

export interface OwnServerInput {
  name?: string
  host: string
  port?: number
  user?: string
}

export interface EnvChange {
  set?: Record<string, string>
  unset?: string[]
}
