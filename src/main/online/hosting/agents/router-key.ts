import { withLog } from '../errors.ts'
import { asText, optText } from './arguments.ts'
import { takesChange } from './texts.ts'
import type { HostingTool, HostingToolDeps } from './tool.ts'

const KEY = 'YELTO_ROUTER_API_KEY'

/** Puts a key of the model router into an app's variables. The answer to the agent leaves it out. */
export const routerKeyTool =
  ({ routerKey, routerPage }: Pick<HostingToolDeps, 'routerKey' | 'routerPage'>): HostingTool =>
  async ({ args, service, agent, ask }) => {
    const app = asText(args, 'app', 64)
    const server = await service.pickServer(optText(args, 'server', 100))
    const { keys } = await service.changeEnv(server.id, app)
    if (keys.includes(KEY) && args.rotate !== true) {
      return `У приложения ${app} ключ Yelto Router уже стоит (${KEY}). Новый отзовёт прежний; если это нужно - rotate:true.`
    }
    await ask({
      title: 'Ключ Yelto Router',
      message: `${agent} хочет выпустить ключ Yelto Router для приложения ${app} на сервере «${server.name}».`,
      detail:
        'Запросы приложения к моделям будут списываться с баланса Yelto Router. Ключ уйдёт в переменные приложения. Сам агент его не получит, но сможет прочитать командой на сервере.',
      action: 'Выпустить',
    })
    const { baseUrl, keyId, env } = await routerKey(app)
    const { restarted } = await service.changeEnv(server.id, app, { set: env }).catch((error) => {
      // Asked again without `rotate`, this tool would find the name of the former key, which is void now.
      const advice = 'Новый ключ выпущен, прежний отозван. Устрани причину и повтори с rotate:true.'
      throw Object.assign(new Error(`${withLog(error).message}\n${advice}`), { code: error.code })
    })
    return [
      `Ключ Yelto Router для «${app}» выдан (id ${keyId || '?'}) и записан в переменные приложения, ${takesChange(restarted)}.`,
      `base_url: ${baseUrl}`,
      `В коде: OpenAI-клиент с baseURL из YELTO_ROUTER_BASE_URL и apiKey из ${KEY}.${routerPage ? ` Баланс и ключи - ${routerPage}` : ''}`,
    ].join('\n')
  }
