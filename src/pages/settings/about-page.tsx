import { useEffect, useState } from 'react'
import type { ProgramCheck } from '#bridge'
import { platformId } from '#pages/kit/system'
import { Button } from '#pages/kit/ui'
import { Group } from './controls/layout.tsx'
import { Onboarding } from './onboarding/onboarding.tsx'
import { hasSettingsPage, type SettingsPageProps } from './sections.ts'

const WEB_SITE = 'https://yeltocode.ru'

export function AboutPage({ onSection }: SettingsPageProps) {
  const [version, setVersion] = useState('…')
  const [onboarding, setOnboarding] = useState(false)

  useEffect(() => {
    // The dots stay when nobody answers.
    globalThis.yelto?.appVersion?.().then(setVersion, () => {})
  }, [])

  return (
    <>
      <Group>
        <div className="settings-card">
          <strong>YeltoCode</strong>
          <span>
            Версия {version} · {platformId()}
          </span>
        </div>
        <div className="settings-row">
          <Button onClick={() => void globalThis.yelto?.openExternal?.(WEB_SITE)}>Сайт</Button>
          {hasSettingsPage('account') && <Button onClick={() => onSection('account')}>Личный кабинет</Button>}
          <Button onClick={() => setOnboarding(true)}>Знакомство с YeltoCode</Button>
        </div>
      </Group>
      <Group title="Внешние инструменты">
        <Programs />
      </Group>
      {onboarding && <Onboarding onDone={() => setOnboarding(false)} />}
    </>
  )
}

function Programs() {
  const [programs, setPrograms] = useState<readonly ProgramCheck[]>()
  useEffect(() => {
    globalThis.yelto?.depsCheck?.().then(setPrograms, () => setPrograms([]))
  }, [])
  if (!programs) return <p>Проверяю…</p>
  return (
    <dl className="settings-programs">
      {programs.map(({ name, label, found, version }) => (
        <div key={name}>
          <dt>{label}</dt>
          <dd data-missing={!found || undefined}>{found ? (version ? `v${version}` : 'найден') : 'не найден'}</dd>
        </div>
      ))}
    </dl>
  )
}
