import { expect, test } from 'vitest'
import type { TaskRecord, TeamStep } from '#shared/team/tasks'
import { MOST_INSTRUCTION } from '../request.ts'
import { stepPrompt } from './graph.ts'

const ROLES = ['a', 'b', 'c', 'd']

/** What a step hears of the results of four others. */
function heard(result: string, goal = 'Цель') {
  const tasks = new Map(ROLES.map((id) => [id, { result } as TaskRecord]))
  const steps = ROLES.map((id) => ({ id, taskId: id, title: id }) as TeamStep)
  const prompt = stepPrompt(
    goal,
    { title: 'Судья', instruction: '', dependsOn: ROLES } as unknown as TeamStep,
    steps,
    tasks,
  )
  expect(prompt.length).toBeLessThan(MOST_INSTRUCTION)
  return JSON.parse(prompt.split('\n').at(-1)!).map((each: { result: string }) => each.result)
}

test('a step reads what others have found as a whole, and is told where something is missing', () => {
  const proposal = `${'Шаг\n'.repeat(2000)}Вывод`
  expect(heard(proposal)).toEqual(ROLES.map(() => proposal))
  for (const goal of ['Цель', 'ц'.repeat(70_000)]) {
    for (const part of heard(proposal.repeat(10), goal)) expect(part).toMatch(/^Шаг.*вырезано \d+ симв.*Вывод$/s)
  }
  for (const part of heard('"\u001b[1m\n'.repeat(20_000))) expect(part).toContain('вырезано')
})
