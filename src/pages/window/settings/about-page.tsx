import { useState } from 'react'
import { platformId } from '#pages/kit/system'
import { Button, Group, Loaded, Row, useLoad } from '#pages/kit/ui'
import { currentWorkspace, inCurrent } from '#pages/model/actions'
import type { SettingsPageProps } from '#pages/model/parts'
import { InstallHelp, installInTerminal } from '#pages/model/programs'
import { Onboarding } from './onboarding/onboarding.tsx'
import { usePrograms } from './onboarding/use-programs.ts'

const WEB_SITE = 'https://yeltocode.ru'

const askVersion = () => yelto.appVersion()

export function AboutPage({ onSection }: SettingsPageProps) {
  // The dots stay when nobody answers.
  const { value: version = '…' } = useLoad(askVersion)
  const [onboarding, setOnboarding] = useState(false)

  return (
    <>
      <Group>
        <div className="ui-card">
          <strong>YeltoCode</strong>
          <span>
            Версия {version} · {platformId()}
          </span>
        </div>
        <Row>
          <Button onClick={() => void yelto.openExternal(WEB_SITE)}>Сайт</Button>
          <Button onClick={() => onSection('account')}>Личный кабинет</Button>
          <Button onClick={() => setOnboarding(true)}>Знакомство с YeltoCode</Button>
        </Row>
      </Group>
      <Group title="Внешние инструменты">
        <Programs />
      </Group>
      {onboarding && <Onboarding onDone={() => setOnboarding(false)} />}
    </>
  )
}

/** In the workspace behind the settings, where the user sees how it goes. */
const install = (command: string) => inCurrent(({ id }) => void installInTerminal(id, command))()

function Programs() {
  const load = usePrograms()
  const hasPlace = Boolean(currentWorkspace()?.root)
  return (
    <Loaded load={load} waiting="Проверяю…">
      {(programs) => (
        <>
          <dl className="settings-programs">
            {programs.map(({ name, label, found, version, install: step }) => (
              <div key={name}>
                <dt>{label}</dt>
                <dd data-missing={!found || undefined}>{found ? (version ? `v${version}` : 'найден') : 'не найден'}</dd>
                {!found && step && (
                  <dd className="settings-install">
                    <InstallHelp {...step} onInstall={hasPlace ? install : undefined} />
                  </dd>
                )}
              </div>
            ))}
          </dl>
          {programs.some(({ found }) => !found) && (
            <Row>
              <Button icon="refresh" disabled={load.loading} onClick={load.reload}>
                {load.loading ? 'Проверяю…' : 'Проверить снова'}
              </Button>
            </Row>
          )}
        </>
      )}
    </Loaded>
  )
}
