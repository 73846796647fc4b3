import { usePage } from '#pages/model/parts'

/** What the features measure for the user, such as his limits. */
export const Gauges = () => Object.entries(usePage().gauges).map(([key, View]) => <View key={key} />)
