import { useEffect, useState } from 'react'
import { comboHint } from '#pages/kit/hotkeys'
import { IconButton, Menu, type MenuEntry, type MenuItem, tip } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { openProfiles, useProfileStore } from '#pages/profiles'
import { isLightTheme, toggleLightTheme } from '../light-theme.ts'

/** What the page opens from here; an absent function has no entry. */
export interface SidebarFooterProps {
  onOpenSettings?(): void
  onOpenAccount?(): void
  onOpenAchievements?(): void
  /** Shows the first steps again, with their check of the programs. */
  onCheckPrograms?(): void
}

interface Account {
  displayName?: string
  email?: string
}

/** The signed-in account; a guest has neither name nor address. Asked again whenever `moment` changes. */
function useAccount(moment: unknown): Account {
  const [account, setAccount] = useState<Account>({})
  // biome-ignore lint/correctness/useExhaustiveDependencies: the moment is what the answer depends on
  useEffect(() => {
    let gone = false
    const asked = globalThis.yelto?.accountGet?.() as Promise<Account | null> | undefined
    asked?.then(
      (answer) => !gone && setAccount(answer ?? {}),
      () => {}, // The card keeps what it shows.
    )
    return () => {
      gone = true
    }
  }, [moment])
  return account
}

export function SidebarFooter(actions: SidebarFooterProps) {
  const { onOpenSettings } = actions
  const [menuAt, setMenuAt] = useState<Element>()
  const { displayName, email } = useAccount(menuAt)
  const profile = useProfileStore(({ active }) => active)
  const light = useSettingsStore(({ settings }) => isLightTheme(settings.themeId))
  const name = displayName?.trim() || email?.trim()
  const profileName = profile && `${profile.emoji || '●'} ${profile.name}`

  return (
    <footer className="sidebar-footer">
      <button
        type="button"
        className="account-card"
        aria-haspopup="menu"
        aria-expanded={menuAt !== undefined}
        {...tip('Аккаунт, профили, достижения, зависимости')}
        onClick={({ currentTarget }) => setMenuAt(menuAt ? undefined : currentTarget)}
      >
        <span className="account-avatar">{(name ?? 'YeltoCode').charAt(0).toUpperCase()}</span>
        <span className="account-text">
          <span>{name ?? 'Аккаунт'}</span>
          {profileName && !profile.builtin && <small>{profileName}</small>}
        </span>
      </button>
      {menuAt && (
        <Menu
          at={menuAt}
          label="Аккаунт"
          entries={accountMenu(actions, profileName)}
          onClose={() => setMenuAt(undefined)}
        />
      )}
      <IconButton
        icon={light ? 'moon' : 'sun'}
        label={light ? 'Тёмная тема' : 'Светлая тема'}
        aria-label="Переключить тему"
        onClick={toggleLightTheme}
      />
      {onOpenSettings && <IconButton icon="gear" label="Настройки" onClick={onOpenSettings} />}
    </footer>
  )
}

function accountMenu(actions: SidebarFooterProps, profileName: string | undefined): MenuEntry[] {
  const { onOpenAccount, onOpenAchievements, onOpenSettings, onCheckPrograms } = actions
  const item = (run: (() => void) | undefined, entry: Omit<MenuItem, 'run'>): MenuEntry[] =>
    run ? [{ ...entry, run }] : []
  return [
    ...item(onOpenAccount, { label: 'Аккаунт YeltoCode', icon: 'user' }),
    {
      label: 'Профили',
      icon: 'user',
      hint: profileName,
      tooltip: 'Отдельные наборы настроек, воркспейсов и скиллов на одной машине',
      run: openProfiles,
    },
    ...item(onOpenAchievements, { label: 'Достижения', icon: 'trophy', tooltip: 'Достижения и статистика' }),
    ...item(onCheckPrograms, {
      label: 'Проверка зависимостей',
      icon: 'refresh',
      tooltip: 'Проверить зависимости снова',
    }),
    'separator',
    {
      label: 'Полный экран',
      icon: 'fullscreen',
      hint: comboHint('F11'),
      tooltip: 'Полноэкранный режим (F11)',
      run: () => void globalThis.yelto?.toggleFullscreen?.(),
    },
    ...item(onOpenSettings, { label: 'Настройки', icon: 'gear' }),
  ]
}
