import { type EngineOutcome, type EngineQuestion, inUsersWords, runEngine } from '#main/programs/one-shot'
import { foldSpaces, objectIn, textOrEmpty } from '#shared/base'
import type { AgentCardDraft } from '#shared/team/teammates'
import { normalizeFace } from './card.ts'

const SYSTEM = `Ты придумываешь карточку агента-тиммейта для команды разработчика в приложении YeltoCode.
По описанию человека верни ТОЛЬКО JSON без пояснений и без markdown-ограждений:
{"name": "короткое имя (1–2 слова, на языке описания)",
 "brief": "инструктаж агенту от второго лица: кто он, за что отвечает, как работает и как отчитывается; 3–6 предложений",
 "face": {"shape": "round|square|blob|diamond|hex|pill", "color": "#rrggbb", "eyes": "dots|happy|focus|wide|wink|sleepy"}}
Имя — не должность. Цвет — насыщенный, читаемый на тёмном фоне.`

function failureText(
  engine: EngineQuestion['engine'],
  { code, detail }: Extract<EngineOutcome, { ok: false }>,
): string {
  const known = detail && inUsersWords(engine, detail)
  if (known && known !== detail) return known
  if (code === 'no-cli') return 'CLI движка не найден — установите его или выберите другой в настройках YeltoAgent'
  if (code === 'timeout') return 'модель не ответила вовремя'
  if (code === 'empty') return 'модель вернула пустой ответ — попробуйте ещё раз'
  return detail ?? `движок отказал: ${code}`
}

function readDraft(answer: string): AgentCardDraft {
  const card = objectIn(answer) ?? {}
  const name = foldSpaces(textOrEmpty(card.name)).slice(0, 40)
  if (!name) throw new Error('модель ответила не JSON')
  return { name, brief: textOrEmpty(card.brief).trim().slice(0, 2000), face: normalizeFace(card.face) }
}

/** Lets a model think up the card of an agent. */
export async function draftAgent(
  description: string,
  place: Pick<EngineQuestion, 'engine' | 'model' | 'cwd' | 'env'>,
): Promise<AgentCardDraft> {
  const wish = description.trim().slice(0, 4000)
  if (!wish) throw new Error('опишите агента хотя бы одной фразой')
  const user = `Описание от человека:\n${wish}`
  const outcome = await runEngine({ ...place, system: SYSTEM, user, slot: 'draft' })
  if (!outcome.ok) throw new Error(failureText(place.engine, outcome))
  return readDraft(outcome.text)
}
