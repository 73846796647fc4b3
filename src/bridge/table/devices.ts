import { flag, oneOf, type Result, text, unlessFalse } from '#shared/base'
import type {
  DeployRequest,
  DeployResult,
  EnvChange,
  HostedApp,
  HostedAppAction,
  HostingCheckout,
  HostingPlan,
  HostingProgress,
  HostingServer,
  HostingSnapshot,
  OrderRequest,
  OwnServerInput,
  RentedServerAction,
} from '#shared/online/hosting'
import type {
  PhoneAgentTouch,
  PhoneBusy,
  PhoneFrame,
  PhoneHumanRequest,
  PhoneInputEvent,
  PhoneLink,
  PhoneState,
} from '#shared/phone'
import { exactlyTrue, list, missingAs, optional, passedOn, record } from '../arguments.ts'
import { event, message, request } from '../members.ts'

const id = text
const serverId = passedOn<string>()

export const devices = {
  phoneList: request('phone:list').answers<PhoneState>(),
  /** While at least one watch is held, the main process looks for phones. */
  phoneWatch: message('phone:watch', list({ on: flag })),
  phoneConnect: request(
    'phone:connect',
    record({ id }, { via: optional(oneOf<PhoneLink, undefined>(['usb', 'wifi'], undefined)) }),
  ).answers<Result<unknown>>(),
  phoneDisconnect: request('phone:disconnect', list({ id })).answers<{ ok: true }>(),
  phoneWireless: request('phone:wireless', list({ id })).answers<Result<{ message: string }>>(),
  phonePair: request('phone:pair', record({ hostPort: text }, { code: text }, { connectPort: text })).answers<
    Result<{ message: string }>
  >(),
  phoneRename: request('phone:rename', record({ id }, { name: text })).answers<{ ok: true }>(),
  /** Live frames for this window, under a key that the pane chose. */
  phoneSubscribe: message('phone:subscribe', record({ key: text }, { id }, { on: flag })),
  phoneInput: message('phone:input', record({ id }, { ev: passedOn<PhoneInputEvent>() })),
  phoneScreenshot: request('phone:screenshot', list({ id })).answers<Result<{ path: string }>>(),
  phoneHumanResolve: request('phone:human-resolve', record({ id }, { ok: unlessFalse })).answers<{ ok: true }>(),
  phoneHumans: request('phone:humans').answers<PhoneHumanRequest[]>(),
  onPhoneState: event('phone:state').carries<PhoneState>(),
  onPhoneFrame: event('phone:frame', { values: 2 }).carries<[key: string, frame: PhoneFrame]>(),
  onPhoneAgentTouch: event('phone:agent-touch').carries<PhoneAgentTouch>(),
  onPhoneBusy: event('phone:busy').carries<PhoneBusy>(),
  onPhoneHuman: event('phone:human').carries<PhoneHumanRequest>(),

  // Failed hosting requests reject instead of answering a result. `#main/online/hosting` checks what the page passes.
  hostingSnapshot: request('hosting:snapshot', list({ force: exactlyTrue(flag) })).answers<HostingSnapshot>(),
  hostingInspect: request('hosting:inspect', list({ serverId })).answers<HostingServer>(),
  hostingPrepare: request('hosting:prepare', list({ serverId })).answers<HostingServer>(),
  /** The folder as servers know it. */
  hostingSource: request('hosting:source', list({ folder: passedOn<string>() })).answers<string>(),
  hostingDeploy: request('hosting:deploy', list({ req: passedOn<DeployRequest>() })).answers<DeployResult>(),
  hostingApp: request(
    'hosting:app',
    list({ serverId }, { name: passedOn<string>() }, { action: passedOn<HostedAppAction>() }),
  ).answers<HostedApp | null>(),
  hostingLogs: request(
    'hosting:logs',
    list({ serverId }, { name: passedOn<string>() }, { lines: optional(passedOn<number>()) }),
  ).answers<string>(),
  hostingEnv: request(
    'hosting:env',
    list(
      { serverId },
      { name: passedOn<string>() },
      { change: optional(missingAs(null, passedOn<EnvChange | null>())) },
    ),
  ).answers<string[]>(),
  hostingDomain: request(
    'hosting:domain',
    list(
      { serverId },
      { name: passedOn<string>() },
      { action: passedOn<'add' | 'remove'>() },
      { domain: passedOn<string>() },
    ),
  ).answers<HostedApp>(),
  hostingPlans: request('hosting:plans').answers<HostingPlan[]>(),
  hostingOrder: request('hosting:order', list({ req: passedOn<OrderRequest>() })).answers<HostingCheckout>(),
  /** In kopecks. */
  hostingTopUp: request('hosting:topup', list({ amount: passedOn<number>() })).answers<HostingCheckout>(),
  hostingPayment: request('hosting:payment', list({ paymentId: passedOn<string>() })).answers<{ status: string }>(),
  hostingSandboxConfirm: request('hosting:sandboxConfirm', list({ paymentId: passedOn<string>() })).answers<void>(),
  hostingServerAction: request(
    'hosting:serverAction',
    list({ serverId }, { action: passedOn<RentedServerAction>() }),
  ).answers<void>(),
  hostingAddServer: request('hosting:addServer', list({ input: passedOn<OwnServerInput>() })).answers<HostingServer>(),
  hostingRemoveServer: request('hosting:removeServer', list({ serverId })).answers<void>(),
  onHostingProgress: event('hosting:progress').carries<HostingProgress>(),
}
