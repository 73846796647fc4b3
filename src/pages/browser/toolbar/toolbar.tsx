import { type MouseEvent, type PointerEvent, useState } from 'react'
import { comboHint } from '#pages/kit/hotkeys'
import type { IconName } from '#pages/kit/icons'
import { YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import { record } from '#pages/kit/system'
import { Button, IconButton, type MenuItem, tip } from '#pages/kit/ui'
import { activeTabOf, mayLeavePages } from '#pages/model/browser'
import type { PaneBodyProps } from '#pages/model/parts'
import { useStore } from '#pages/model/workspaces'
import type { BrowserPaneState } from '#shared/browser'
import { AgentControls, PickButton } from '../agents/agent-controls.tsx'
import { KEEPS_FOCUS, type PaneActions } from '../keys.ts'
import { LoginMenu } from '../logins/index.ts'
import { ProfileDot, profileById, useBrowserProfiles } from '../profiles.tsx'
import { type Address, AddressField } from './address-field.tsx'
import { MoreMenu, ProfileMenu } from './menus.tsx'

/** Presses on these don't move the pane's window. */
const OWN_PRESS = 'button, input, [role="button"], .browser-address, .pane-grip'

type MenuName = 'logins' | 'profile' | 'more'

/** One menu at a time, and none across a change of `layout`, which moves its button. */
function useMenus(layout: unknown) {
  const [open, setOpen] = useState<{ name: MenuName; anchor: Element; layout: unknown }>()
  if (open && open.layout !== layout) setOpen(undefined)
  return {
    place: (name: MenuName) => open?.name === name && { anchor: open.anchor, onClose: () => setOpen(undefined) },
    button: (name: MenuName) => ({
      'aria-haspopup': 'menu' as const,
      'aria-expanded': open?.name === name,
      onClick: ({ currentTarget }: MouseEvent) =>
        setOpen(open?.name === name ? undefined : { name, anchor: currentTarget, layout }),
    }),
  }
}

function Navigation({ state, address }: Pick<ToolbarProps, 'state' | 'address'>) {
  const tab = activeTabOf(state)
  const button = (icon: IconName, label: string, keys: string, send: (paneId: string) => void) => ({
    icon,
    label,
    className: 'browser-move',
    ...tip(`${label} (${keys})`),
    ...KEEPS_FOCUS,
    onClick() {
      send(state.paneId)
      address.backToPage()
    },
  })
  return (
    <>
      <IconButton
        {...button('arrow-left', 'Назад', comboHint('Alt+ArrowLeft'), yelto.browserBack)}
        disabled={!tab?.canGoBack}
      />
      <IconButton
        {...button('arrow-right', 'Вперёд', comboHint('Alt+ArrowRight'), yelto.browserForward)}
        className="browser-wide"
        disabled={!tab?.canGoForward}
      />
      <IconButton
        {...(tab?.loading
          ? button('close', 'Остановить загрузку', 'Esc', yelto.browserStop)
          : button('refresh', 'Обновить', `${comboHint('Ctrl+R')}, F5`, yelto.browserReload))}
      />
    </>
  )
}

const FULLSCREEN_BUTTON = {
  enter: {
    icon: 'fullscreen',
    label: 'Развернуть браузер на весь экран',
    ...tip('Развернуть браузер на весь экран (F11)'),
  },
  leave: { icon: 'restore', label: 'Выйти из полного экрана', ...tip('Выйти из полного экрана (Esc или F11)') },
} as const

interface ToolbarProps {
  host: PaneBodyProps
  state: BrowserPaneState
  address: Address
  actions: PaneActions
  tools: readonly MenuItem[]
  fullscreen: boolean
  flashNote(text: string): void
}

/** The pane's title bar too: the place that shows the pane puts its own controls at the two ends. */
export function Toolbar({ host, state, address, actions, tools, fullscreen, flashNote }: ToolbarProps) {
  const { pane, workspaceId, lead, trail, paneMenu = [], onBarPointerDown } = host
  const { paneId, logins } = state
  const tab = activeTabOf(state)
  const profile = profileById(useBrowserProfiles(), state.profileId || pane.browser?.profileId)
  const menus = useMenus(fullscreen)
  const [loginMenu, profileMenu, moreMenu] = [menus.place('logins'), menus.place('profile'), menus.place('more')]

  function onPointerDown(event: PointerEvent) {
    if (!fullscreen && event.target instanceof Element && !event.target.closest(OWN_PRESS)) onBarPointerDown?.(event)
  }
  async function switchProfile(profileId: string) {
    // They are loaded anew.
    if (!(await mayLeavePages([pane]))) return
    const { setPaneBrowserProfile, setWorkspaceBrowserProfile } = useStore.getState()
    setPaneBrowserProfile(workspaceId, paneId, profileId)
    // The workspace's own browser may be closed and opened again.
    if (pane.browser?.scope === 'workspace') setWorkspaceBrowserProfile(workspaceId, profileId)
    void yelto.browserSetPaneProfile(paneId, profileId)
    record('browser_profile_switched')
  }

  return (
    <header className="browser-bar" {...YIELDS_KEYBOARD} onPointerDown={onPointerDown}>
      {!fullscreen && lead}
      <Navigation state={state} address={address} />
      <AddressField paneId={paneId} tab={tab} address={address} />
      <AgentControls state={state} />
      {!!logins && (
        <Button
          kind="quiet"
          aria-label="Войти сохранённым паролем"
          {...tip(`Сохранённых входов для этого сайта: ${logins}.\nКлик — подставить логин и пароль в форму.`)}
          {...menus.button('logins')}
        >
          🔑
        </Button>
      )}
      <Button
        kind="quiet"
        className="browser-profile browser-wide"
        aria-label={`Профиль браузера: ${profile?.name ?? '—'}`}
        {...tip(`Профиль браузера: ${profile?.name ?? '—'}\nСвои логины и куки. Клик — сменить.`)}
        {...menus.button('profile')}
      >
        <ProfileDot profile={profile} />
        <span className="browser-profile-name">{profile?.name ?? 'Профиль'}</span>
      </Button>
      <PickButton state={state} />
      <IconButton
        {...FULLSCREEN_BUTTON[fullscreen ? 'leave' : 'enter']}
        className="browser-spare"
        pressed={fullscreen}
        onClick={() => actions.setFullscreen()}
      />
      <IconButton
        icon="more"
        label="Ещё"
        {...tip('Ещё: вкладка, поиск, масштаб, системный браузер, DevTools')}
        {...menus.button('more')}
      />
      {!fullscreen && trail}
      {loginMenu && (
        <LoginMenu
          {...loginMenu}
          paneId={paneId}
          onDone={(text) => {
            loginMenu.onClose()
            flashNote(text)
          }}
        />
      )}
      {profileMenu && <ProfileMenu {...profileMenu} currentId={profile?.id} onPick={switchProfile} />}
      {moreMenu && (
        <MoreMenu
          {...moreMenu}
          paneId={paneId}
          tools={tools}
          paneMenu={paneMenu}
          url={tab?.url ?? ''}
          zoom={tab?.zoom ?? 100}
          onNewTab={actions.openNewTab}
          onFind={actions.openFind}
        />
      )}
    </header>
  )
}
