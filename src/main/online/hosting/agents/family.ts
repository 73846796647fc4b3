import type { ToolFamily } from '#main/base/rpc'
import { hostingToolHandler } from './handler.ts'
import type { HostingToolDeps } from './tool.ts'
import { hostingTools } from './tools.ts'

const INSTRUCTIONS =
  'Хостинг YeltoCode (hosting_*): ты сам публикуешь проекты пользователя в интернет на его серверы и ведёшь их - сайты, API, боты, базы Postgres/Redis, переменные, журналы, команды на сервере, домены, заказ серверов. Когда пользователь просит выложить, задеплоить, захостить или запустить проект в интернете и не назвал другую площадку - делай это через hosting_*, а не через Vercel, Netlify или ручной ssh. Порядок: hosting_status → (нет сервера: hosting_plans → hosting_order) → hosting_deploy → проверь адрес и hosting_logs. Деньги, безвозвратное удаление (в том числе стирающие команды hosting_exec), подключение сервера и первую публикацию на него пользователь подтверждает в окне приложения сам - не спрашивай его об этом в чате заранее. Остальные команды hosting_exec окна не показывают: данные стирай только по явной просьбе пользователя.'

export interface HostingFamilyDeps extends HostingToolDeps {
  enabled(): boolean
  addressDomain: string
}

/** Hosting as tools for agent programs. */
export const createHostingFamily = ({ enabled, addressDomain, ...deps }: HostingFamilyDeps): ToolFamily => ({
  tools: hostingTools(addressDomain),
  instructions: INSTRUCTIONS,
  enabled,
  whenOff: 'хостинг для агентов выключен в настройках YeltoCode',
  call: hostingToolHandler(deps),
})
