import { useState } from 'react'
import { Button, Hint, Notice, type Option } from '#pages/kit/ui'
import { useMarkedPrograms } from '#pages/model/programs'
import type { ExtensionOverview, ExtensionSelection, InstalledExtension } from '#shared/library/items'
import { programOptions } from '#shared/programs/harness'
import type { CardPartProps } from './card-part.ts'
import { Choice } from './choice.tsx'

const ENGINES = programOptions('oneShot')
const programName = (engine: string) => ENGINES.find(({ value }) => value === engine)?.label

/** The choices by which new sessions of agents depend on the extension. */
const choicesOf = ({ manifest }: InstalledExtension, { selections }: ExtensionOverview): ExtensionSelection[] =>
  selections.filter(({ ai, network }) => [ai, network].some((key) => key?.startsWith(`${manifest.id}/`)))

/** Folders for which the user can choose: also those that a choice of his still holds to a lost permission. */
export const selectionRoots = (extension: InstalledExtension, list: ExtensionOverview): string[] => [
  ...new Set([...extension.agentRoots, ...choicesOf(extension, list).map(({ root }) => root)]),
]

/** An update takes an extension's permissions, and no session falls back to another account or network by itself. */
export function BlockedSessions({ extension, list }: { extension: InstalledExtension; list: ExtensionOverview }) {
  const { enabled, agentRoots } = extension
  const blocked = choicesOf(extension, list).filter(({ root }) => !enabled || !agentRoots.includes(root))
  if (blocked.length === 0) return null
  const sessions = blocked.map(({ root, engine }) => `${programName(engine)} в ${root}`).join(', ')
  return (
    <Notice kind="warn">
      Новые сессии не запустятся: {sessions}. Для них выбрано это расширение. Включите его и разрешите папку для агентов
      или верните обычные подключения ниже.
    </Notice>
  )
}

interface LostSelectionsProps extends Pick<CardPartProps, 'busy' | 'act'> {
  list: ExtensionOverview
}

/** Choices of extensions that are not in the list, as after an update of YeltoCode that they don't fit: no card shows them. */
export function LostSelections({ list, busy, act }: LostSelectionsProps) {
  const shown = new Set(list.extensions.flatMap((extension) => choicesOf(extension, list)))
  return list.selections
    .filter((choice) => (choice.ai || choice.network) && !shown.has(choice))
    .map(({ root, engine, ai, network }) => (
      <Notice
        key={`${root} ${engine}`}
        kind="warn"
        action={{
          label: 'Вернуть обычные подключения',
          disabled: busy,
          run: () => act('selection', { root, selection: { engine } }),
        }}
      >
        Новые сессии не запустятся: {programName(engine)} в {root}. Для них выбрано расширение, которого нет в списке:{' '}
        {[ai, network].filter(Boolean).join(', ')}. Установите его заново или верните обычные подключения.
      </Notice>
    ))
}

interface Draft extends Record<'ai' | 'network' | 'model', string> {
  /** For which folder, program and present choice it was begun. */
  place: string
}

/** The present choice stays in sight when its extension does not offer it now. */
const withPresent = (options: readonly Option[], present: string): readonly Option[] =>
  options.some(({ value }) => value === present)
    ? options
    : [...options, { value: present, label: `${present} · недоступно` }]

interface SelectionFormProps extends CardPartProps {
  list: ExtensionOverview
  /** Its `selectionRoots`. */
  roots: readonly string[]
}

/** Which providers new sessions get, for each folder and agent program. */
export function SelectionForm({ list, roots, busy, act }: SelectionFormProps) {
  const { providers, networks, selections } = list
  const [picked, setPicked] = useState(roots[0] ?? '')
  const [engine, setEngine] = useState<ExtensionSelection['engine']>('claude')
  const [draft, setDraft] = useState<Draft>()
  const root = roots.includes(picked) ? picked : ''
  const chosen = selections.find((each) => each.root === root && each.engine === engine)
  const place = JSON.stringify([root, engine, chosen])
  const { ai = '', network = '', model = '' } = (draft?.place === place ? draft : chosen) ?? {}
  const change = (next: Partial<Draft>) => setDraft({ ai, network, model, ...next, place })
  const provider = providers.find(({ key }) => key === ai)

  return (
    <>
      <Hint>Подключения применятся к новым сессиям Claude Code/Codex в выбранной папке.</Hint>
      <div className="extension-fields">
        <Choice
          label="Рабочая папка"
          value={root}
          options={[{ value: '', label: 'Выберите папку' }, ...roots.map((value) => ({ value, label: value }))]}
          onChange={setPicked}
        />
        <Choice
          label="Агент"
          value={engine}
          options={useMarkedPrograms(ENGINES)}
          onChange={(next) => setEngine(next)}
        />
        <Choice
          label="AI-провайдер"
          value={ai}
          options={withPresent(
            [
              { value: '', label: 'Обычный AI-аккаунт' },
              ...providers.map(({ key, title, protocols }) => ({
                value: key,
                label: `${title} · ${protocols.join(', ')}`,
              })),
            ],
            ai,
          )}
          onChange={(next) => change({ ai: next, model: '' })}
        />
        {provider && (
          <Choice
            label="Модель"
            value={model}
            options={withPresent(
              [
                { value: '', label: 'Выберите модель' },
                ...provider.models.map(({ id, title }) => ({ value: id, label: title })),
              ],
              model,
            )}
            onChange={(next) => change({ model: next })}
          />
        )}
        <Choice
          label="VPN-провайдер"
          value={network}
          options={withPresent(
            [{ value: '', label: 'Обычная сеть' }, ...networks.map(({ key, title }) => ({ value: key, label: title }))],
            network,
          )}
          onChange={(next) => change({ network: next })}
        />
      </div>
      <Button
        disabled={busy || (!root && 'Сначала выберите проект')}
        onClick={() => act('selection', { root, selection: { engine, ai, network, model } })}
      >
        Применить к новым сессиям
      </Button>
      {selections
        .filter((each) => roots.includes(each.root))
        .map((each) => (
          <Hint key={`${each.root} ${each.engine}`}>
            {each.root} · {each.engine} · {each.ai || 'обычный AI'} · {each.network || 'обычная сеть'}
          </Hint>
        ))}
    </>
  )
}
