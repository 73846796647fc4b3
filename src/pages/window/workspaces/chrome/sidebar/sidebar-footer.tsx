import { useEffect, useState } from 'react'
import { comboHint } from '#pages/kit/hotkeys'
import { IconButton, Menu, type MenuEntry, tip } from '#pages/kit/ui'
import { openSettings, useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { openAccount, useAccountInfo } from '#pages/online/account'
import { openAchievements } from '#pages/online/achievements'
import { openProfiles, useProfileStore } from '#pages/window/profiles'
import { isLightTheme, toggleLightTheme } from '../light-theme.ts'

export function SidebarFooter() {
  const [menuAt, setMenuAt] = useState<Element>()
  const { account, reload } = useAccountInfo()
  const { displayName, email } = account ?? {}
  const profile = useProfileStore(({ active }) => active)
  const light = useSettingsStore(({ settings }) => isLightTheme(settings.themeId))
  const name = displayName?.trim() || email?.trim()
  const profileName = profile && `${profile.emoji || '●'} ${profile.name}`

  // biome-ignore lint/correctness/useExhaustiveDependencies: another profile may have signed in before the menu opens
  useEffect(() => void reload(), [menuAt, reload])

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
        <Menu at={menuAt} label="Аккаунт" entries={accountMenu(profileName)} onClose={() => setMenuAt(undefined)} />
      )}
      <IconButton
        icon={light ? 'moon' : 'sun'}
        label={light ? 'Тёмная тема' : 'Светлая тема'}
        aria-label="Переключить тему"
        onClick={toggleLightTheme}
      />
      <IconButton icon="gear" label="Настройки" onClick={() => openSettings()} />
    </footer>
  )
}

function accountMenu(profileName: string | undefined): MenuEntry[] {
  return [
    {
      label: 'Онлайн-аккаунт',
      icon: 'user',
      tooltip: 'Вход в онлайн-аккаунт YeltoCode',
      run: () => openAccount(),
    },
    {
      label: 'Профили',
      icon: 'user',
      hint: profileName,
      tooltip: 'Отдельные наборы настроек, воркспейсов и скиллов на одной машине',
      run: openProfiles,
    },
    { label: 'Достижения', icon: 'trophy', tooltip: 'Достижения и статистика', run: openAchievements },
    {
      label: 'Проверка зависимостей',
      icon: 'refresh',
      tooltip: 'Проверить зависимости снова',
      run: () => useChromeStore.getState().setProgramsOpen(true),
    },
    'separator',
    {
      label: 'Полный экран',
      icon: 'fullscreen',
      hint: comboHint('F11'),
      tooltip: 'Полноэкранный режим (F11)',
      run: () => void yelto.toggleFullscreen(),
    },
    { label: 'Настройки', icon: 'gear', run: () => openSettings() },
  ]
}
