import { useEffect, useEffectEvent, useState } from 'react'
import { comboHint } from '#pages/kit/hotkeys'
import { Icon } from '#pages/kit/icons'
import { isPopoutWindow, record } from '#pages/kit/system'
import { Button, ListHeading, ListItem, ListPopover, type MenuItem, tip } from '#pages/kit/ui'
import { openSettings } from '#pages/model/modes'
import { isWebUrl, type ZoomAction } from '#shared/browser'
import { ProfileDot, useBrowserProfiles } from '../profiles.tsx'

/** Long enough to read that the address is copied. */
const COPIED_MS = 700

interface MenuPlace {
  anchor: Element
  onClose(): void
}

function Item({ onClose, label, icon, hint, disabled, danger, tooltip, run }: MenuItem & { onClose?(): void }) {
  return (
    <ListItem
      role="menuitem"
      sign={<Icon name={icon ?? ''} />}
      label={label}
      disabled={disabled}
      danger={danger}
      aside={hint}
      {...(tooltip && tip(tooltip))}
      onClick={() => {
        onClose?.()
        run()
      }}
    />
  )
}

function CopyAddress({ url, onClose }: { url: string; onClose(): void }) {
  const [copied, setCopied] = useState(false)
  const close = useEffectEvent(onClose)
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(() => close(), COPIED_MS)
    return () => clearTimeout(timer)
  }, [copied])
  const copy = () => (yelto.clipboardWrite(url) ?? Promise.reject()).then(() => setCopied(true), onClose)
  return (
    <Item
      icon={copied ? 'check' : 'copy'}
      label={copied ? 'Скопировано' : 'Скопировать адрес'}
      disabled={!url && 'Страница ещё не открыта'}
      run={copy}
    />
  )
}

function ZoomRow({ paneId, zoom }: { paneId: string; zoom: number }) {
  const buttons: [ZoomAction, string, string][] = [
    ['out', '−', `Меньше (${comboHint('Ctrl+-')})`],
    ['reset', `${zoom}%`, `Вернуть 100 % (${comboHint('Ctrl+0')})`],
    ['in', '+', `Больше (${comboHint('Ctrl+=')})`],
  ]
  function change(action: ZoomAction) {
    yelto.browserZoom(paneId, action)
    record('browser_zoom')
  }
  return (
    <div className="browser-zoom-row">
      <span>Масштаб</span>
      {buttons.map(([action, text, title]) => (
        <Button key={action} role="menuitem" size="small" {...tip(title)} onClick={() => change(action)}>
          {text}
        </Button>
      ))}
    </div>
  )
}

interface MoreMenuProps extends MenuPlace {
  paneId: string
  url: string
  zoom: number
  tools: readonly MenuItem[]
  paneMenu: readonly MenuItem[]
  onNewTab(): void
  onFind(): void
}

export function MoreMenu(props: MoreMenuProps) {
  const { anchor, paneId, url, zoom, tools, paneMenu, onNewTab, onFind, onClose } = props
  const item = (entry: MenuItem) => <Item key={entry.label} {...entry} onClose={onClose} />
  function openOutside() {
    yelto.browserOpenExternal(paneId)
    record('browser_open_external')
  }
  return (
    <ListPopover at={anchor} role="menu" label="Ещё" align="end" backdrop className="browser-more" onClose={onClose}>
      {item({ label: 'Новая вкладка', icon: 'plus', hint: comboHint('Ctrl+T'), run: onNewTab })}
      {item({ label: 'Найти на странице', icon: 'search', hint: comboHint('Ctrl+F'), run: onFind })}
      <hr />
      <ZoomRow paneId={paneId} zoom={zoom} />
      <hr />
      {item({ label: 'Открыть в системном браузере', icon: 'popout', disabled: !isWebUrl(url), run: openOutside })}
      <CopyAddress url={url} onClose={onClose} />
      <hr />
      {item({ label: 'DevTools вкладки', icon: 'gear', hint: 'F12', run: () => yelto.browserOpenDevTools(paneId) })}
      {tools.length > 0 && <hr />}
      {tools.map(item)}
      {paneMenu.length > 0 && (
        <>
          <hr />
          <ListHeading>Панель</ListHeading>
          {paneMenu.map(item)}
        </>
      )}
    </ListPopover>
  )
}

interface ProfileMenuProps extends MenuPlace {
  currentId?: string
  onPick(profileId: string): void
}

export function ProfileMenu({ anchor, currentId, onPick, onClose }: ProfileMenuProps) {
  const { profiles } = useBrowserProfiles()
  return (
    <ListPopover at={anchor} role="menu" label="Профиль браузера" align="end" backdrop onClose={onClose}>
      <ListHeading>Профиль браузера</ListHeading>
      {profiles.map((profile) => (
        <ListItem
          key={profile.id}
          role="menuitemradio"
          aria-checked={profile.id === currentId}
          sign={<ProfileDot profile={profile} />}
          label={profile.name}
          aside={profile.id === currentId && <Icon name="check" className="ui-menu-tick" />}
          onClick={() => {
            onClose()
            if (profile.id !== currentId) onPick(profile.id)
          }}
        />
      ))}
      {!isPopoutWindow() && (
        <>
          <hr />
          <Item label="Управление профилями…" icon="gear" onClose={onClose} run={() => openSettings('browser')} />
        </>
      )}
    </ListPopover>
  )
}
