/** Every path that runs generated code asks this first; it throws while this computer can't run any. */
export interface ReadinessGate {
  assertReady(label: string): true
}
