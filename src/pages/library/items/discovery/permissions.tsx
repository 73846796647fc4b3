import { useCallback, useEffect, useRef } from 'react'
import { Button, Field, Hint, Notice, TextInput, Toggle, UNTICKED, useLoad } from '#pages/kit/ui'
import { asWritten } from '#shared/base'
import type { CatalogInstall, CatalogItem, DiscoveryPlan } from '#shared/library/items'
import { plainText } from '#shared/programs/markdown'
import { itemName } from '../catalog/item.ts'
import type { DiscoverySteps } from './use-discovery.ts'

function effectOf(install: CatalogInstall): string {
  if (install.via === 'skill-copy') {
    return 'Скачивание закреплённого коммита и проверка SKILL.md. Код пакета при проверке не запускается.'
  }
  const type = install.via === 'mcp-add-json' ? install.mcpJson.type : undefined
  return type === 'http' || type === 'sse'
    ? 'Сетевое подключение к указанному серверу: initialize и tools/list. Инструменты не вызываются.'
    : 'Будет запущена указанная программа с правами Вашей учётной записи. Это НЕ песочница; npx/uvx могут скачивать и выполнять сторонний код.'
}

function Candidate({ item, discovery }: { item: CatalogItem; discovery: DiscoverySteps }) {
  const { permission, type } = discovery
  return (
    <section className="ui-card">
      <h4>{itemName(item)}</h4>
      <pre>{asWritten(JSON.stringify(item.install, null, 2))}</pre>
      {item.safety?.notes && <Hint>{plainText(item.safety.notes)}</Hint>}
      <p>{effectOf(item.install)}</p>
      {item.inputs.map(({ key, labelRu, required, ...input }) => {
        const isSecret = input.type === 'secret'
        const label = `${labelRu || key} · ${isSecret ? 'секрет' : 'не секрет, сохраняется в конфигурации'}`
        return (
          <Field key={key} label={label}>
            <TextInput
              label={label}
              type={isSecret ? 'password' : 'text'}
              autoComplete={isSecret ? 'new-password' : 'off'}
              required={required}
              value={permission.inputs[item.id]?.[key] ?? ''}
              onChange={(value) => type(item.id, key, value)}
            />
          </Field>
        )
      })}
    </section>
  )
}

/** A server is activated only where there is no such file yet, and the first one makes it. */
function useTakenFile({ root, candidates }: DiscoveryPlan): boolean {
  const hasServers = candidates.some(({ item }) => item.install.via === 'mcp-add-json')
  const look = useCallback(async () => hasServers && yelto.pathInfo(`${root}/.mcp.json`), [root, hasServers])
  const { value } = useLoad(look)
  return value ? value.exists : false
}

/** Exactly what a probe of this plan will do, before the user allows it. */
export function Permissions({ plan, discovery }: { plan: DiscoveryPlan; discovery: DiscoverySteps }) {
  const { permission, options, changeOptions, confirm, start, isRunning } = discovery
  const tools = 'Обязательные MCP-инструменты (точные имена через запятую; необязательно)'
  const section = useRef<HTMLElement>(null)
  const isTaken = useTakenFile(plan)
  // The section begins below all candidates, mostly out of sight.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each plan
  useEffect(() => void section.current?.scrollIntoView({ block: 'start' }), [plan.id])
  return (
    <section ref={section} className="discovery-column" aria-label="Разрешения перед проверкой">
      <h3>Разрешения перед проверкой</h3>
      <p className="discovery-path">Проект: {plan.root}</p>
      {isTaken && (
        <Notice kind="warn">
          В проекте уже есть .mcp.json, а автоподбор его не меняет: MCP-сервер здесь можно проверить, но не
          активировать. Чтобы подключить его, нажмите в Библиотеке «Вставить ссылку или конфиг».
        </Notice>
      )}
      {plan.candidates.map(({ item }) => (
        <Candidate key={item.id} item={item} discovery={discovery} />
      ))}
      <Field label={tools}>
        <TextInput label={tools} value={options.tools} onChange={(next) => changeOptions({ tools: next })} />
      </Field>
      <Toggle
        label="Разрешить этому probe локальные/private адреса и HTTP; интерфейсы управления YeltoCode останутся запрещены."
        checked={options.allowLocal}
        onChange={(allowLocal) => changeOptions({ allowLocal })}
      />
      <Toggle
        label="Я проверил источники, команды и адреса; разрешаю проверять эти кандидаты по порядку. Внешний MCP получит введённые для него ключи."
        checked={permission.confirmed}
        onChange={confirm}
      />
      <Button kind="primary" disabled={isRunning || (!permission.confirmed && UNTICKED)} onClick={() => start(plan)}>
        Запустить согласованную проверку
      </Button>
    </section>
  )
}
