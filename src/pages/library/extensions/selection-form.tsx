import { useState } from 'react'
import { Button, Hint } from '#pages/kit/ui'
import type { ExtensionOverview, ExtensionSelection } from '#shared/library/items'
import { programOptions } from '#shared/programs/harness'
import type { CardPartProps } from './card-part.ts'
import { Choice } from './choice.tsx'

const ENGINES = programOptions('oneShot')

/** Which providers new sessions get, for each folder and agent program. */
export function SelectionForm({
  extension: { agentRoots },
  list,
  busy,
  act,
}: CardPartProps & { list: ExtensionOverview }) {
  const { providers, networks, selections } = list
  const [root, setRoot] = useState(agentRoots[0] ?? '')
  const [engine, setEngine] = useState<ExtensionSelection['engine']>('claude')
  const [ai, setAi] = useState('')
  const [model, setModel] = useState('')
  const [network, setNetwork] = useState('')
  const provider = providers.find(({ key }) => key === ai)

  return (
    <>
      <Hint>Подключения применятся к новым сессиям Claude Code/Codex в выбранной папке.</Hint>
      <div className="extension-fields">
        <Choice
          label="Рабочая папка"
          value={root}
          options={[{ value: '', label: 'Выберите папку' }, ...agentRoots.map((value) => ({ value, label: value }))]}
          onChange={setRoot}
        />
        <Choice label="Агент" value={engine} options={ENGINES} onChange={(next) => setEngine(next)} />
        <Choice
          label="AI-провайдер"
          value={ai}
          options={[
            { value: '', label: 'Обычный AI-аккаунт' },
            ...providers.map(({ key, title, protocols }) => ({
              value: key,
              label: `${title} · ${protocols.join(', ')}`,
            })),
          ]}
          onChange={(next) => {
            setAi(next)
            setModel('')
          }}
        />
        {provider && (
          <Choice
            label="Модель"
            value={model}
            options={[
              { value: '', label: 'Выберите модель' },
              ...provider.models.map(({ id, title }) => ({ value: id, label: title })),
            ]}
            onChange={setModel}
          />
        )}
        <Choice
          label="VPN-провайдер"
          value={network}
          options={[
            { value: '', label: 'Обычная сеть' },
            ...networks.map(({ key, title }) => ({ value: key, label: title })),
          ]}
          onChange={setNetwork}
        />
      </div>
      <Button
        disabled={busy || !root}
        onClick={() => act('selection', { root, selection: { engine, ai, network, model } })}
      >
        Применить к новым сессиям
      </Button>
      {selections
        .filter((chosen) => agentRoots.includes(chosen.root))
        .map((chosen) => (
          <Hint key={`${chosen.root} ${chosen.engine}`}>
            {chosen.root} · {chosen.engine} · {chosen.ai || 'обычный AI'} · {chosen.network || 'обычная сеть'}
          </Hint>
        ))}
    </>
  )
}
