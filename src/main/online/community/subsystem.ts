import { homedir, userInfo } from 'node:os'
import { configuration, type Settings } from '#main/base/platform'
import type { ToolFamily } from '#main/base/rpc'
import type { Subsystem } from '#main/base/subsystem'
import type { AccountService } from '#main/online/account'
import type { Terminals } from '#main/programs/terminals'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import { objectOrEmpty, text } from '#shared/base'
import type { RtLiveInput, RtStatus } from '#shared/online/community'
import type { LoadedState } from '#shared/window/state'
import type { CommunityService, MessageNotice } from './service.ts'

export interface CommunityDeps {
  settings: Settings
  shell: Pick<Shell, 'ui' | 'broadcast'>
  stored: Pick<ProfileData, 'on'>
  account: Pick<AccountService, 'on' | 'communityPass'>
  terminals: Pick<Terminals, 'has' | 'mirror' | 'takesPastes' | 'typeForUser'>
}

const OFF: RtStatus = { state: 'off' }
const NOT_CONFIGURED: RtStatus = {
  state: 'off',
  reason: 'Сообщество не настроено: в этой сборке нет адреса службы',
}

function userName(): string {
  try {
    return userInfo().username
  } catch {
    return ''
  }
}

/** The user's place among other users: chats, rooms and matches on the maker's service. */
export function createCommunity({ settings, shell, stored, account, terminals }: CommunityDeps) {
  const { apiBase, communityTest, smoke } = configuration
  const isConfigured = Boolean(apiBase || communityTest.passes)
  let roots: string[] = []
  let user: string | undefined
  let loading: Promise<CommunityService> | undefined
  let service: CommunityService | undefined

  const noteWorkspaces = ({ workspaces }: LoadedState) => {
    roots = workspaces.map(({ root }) => root).filter(Boolean)
    const open = workspaces.filter(({ archived }) => !archived)
    service?.live.keepOnly(open.flatMap(({ panes }) => panes.map(({ id }) => id)))
  }
  stored.on('workspacesLoaded', noteWorkspaces)
  stored.on('workspacesSaved', noteWorkspaces)

  const isOn = () => settings.current().community

  function notify({ title, body, chat }: MessageNotice) {
    const { desktop, windows } = shell.ui()
    if (windows.hasFocus() || !desktop.notifications.supported()) return
    desktop.notifications.show({ title, body, silent: false }, () => {
      // Only the main window has the screen of chats.
      const main = windows.main()
      if (main?.isMinimized()) main.restore()
      main?.show()
      main?.focus()
      shell.broadcast('rt:open-chat', chat)
    })
  }

  async function load(): Promise<CommunityService> {
    const { createCommunityService } = await import('./service.ts')
    service = createCommunityService({
      pass: account.communityPass,
      localWords: () => ({ paths: [...roots, homedir()], user: userName() }),
      rows: (paneId) => terminals.mirror.rows(paneId),
      takesPastes: terminals.takesPastes,
      type(paneId, typed) {
        if (!terminals.has(paneId)) return false
        terminals.typeForUser(paneId, typed)
        return true
      },
      enabled: isOn,
      notify,
      onStatus: (status) => shell.broadcast('rt:status', status),
      onFrame: (frame) => shell.broadcast('rt:event', frame),
      onLiveStopped: (item) => shell.broadcast('rt:live-stopped', item),
    })
    return service
  }

  const ready = () => (loading ??= load())
  const status = () => (isConfigured ? (service?.client.status ?? OFF) : NOT_CONFIGURED)

  async function connect(on: boolean): Promise<RtStatus> {
    if (!on) service?.stop()
    else if (isConfigured && isOn()) {
      const { client } = await ready()
      // Loading takes a moment, in which the user may have switched it off.
      if (isOn()) client.start()
    }
    return status()
  }

  settings.on('saved', (now, before) => {
    if (now.community !== before.community) void connect(now.community)
  })
  account.on('changed', (now) => {
    const before = user
    user = now
    if (before && before !== now) service?.changeUser()
    // A client that found nobody signed in does not look again by itself.
    else if (service?.client.status.state === 'signin') service.client.restart()
  })

  return {
    /** The human's online matches as tools for agents. */
    gameTools: async (): Promise<ToolFamily> => (await ready()).gameTools,

    requests: {
      async 'rt:request'(frame, page) {
        const { request, searches } = await ready()
        const answer = await request(frame)
        if (answer.ok && objectOrEmpty(frame).t === 'match.quick') searches.follow(page, answer.data)
        return answer
      },
      'rt:status'(page) {
        const welcome = service?.welcome()
        if (welcome) page.send('rt:event', welcome)
        return status()
      },
      'rt:connect': connect,
      async 'rt:reconnect'() {
        if (isConfigured) (await ready()).client.retryNow()
        return status()
      },
      'rt:preview': async (draft) => (await ready()).clean(draft),
      'rt:http': () => service?.client.http ?? '',
      'rt:picture': async (id) => (await ready()).picture(id),
      'rt:upload': async (input) => (await ready()).upload(input),
      async 'rt:live'(input) {
        const { room, item, paneId, on } = objectOrEmpty(input)
        const live: RtLiveInput = { room: text(room), item: text(item), paneId: text(paneId), on: on === true }
        return (await ready()).live.set(live)
      },
      'rt:paste': async ({ paneId, text: suggestion }) => (await ready()).paste(paneId, suggestion),
    },
    start: [{ name: 'community', after: ['window'], run: () => (smoke ? undefined : connect(true)) }],
    quit: { first: [{ name: 'community', run: () => service?.stop() }] },
  } satisfies Subsystem & { gameTools: unknown }
}
