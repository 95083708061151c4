/** One run of a plug-in's code, with everything that it has registered with the host. */
import type { ModManifest } from '../../../common/plugins/manifest.ts';

/** Something that a plug-in has added to the page or to the prompt, and how to take it back. */
interface Contribution {
  activate?(): void;
  /** Takes the contribution back for now. */
  deactivate?(): void;
  /** Takes the contribution back for good. Without this function, `deactivate` does. */
  dispose?(): void;
  /** Called when the plug-in starts anew: adds to its next run what code has added that won't run again. */
  handOver?(next: ModRun): void;
}

export class ModRun {
  readonly manifest: ModManifest;
  /** Whether the scripts have loaded and the factory has returned. */
  isComplete = false;
  /** Whether the run has failed. The plug-in's next start is then a new run. */
  hasFailed = false;
  /** What the plug-in was last told by its own `setEnabled`. A factory begins as on. */
  isToldOn = true;
  readonly #contributions = new Set<Contribution>();
  readonly #lifecycle = new AbortController();
  #isActive = true;

  constructor(manifest: ModManifest) {
    this.manifest = manifest;
  }

  /** Whether the plug-in is on. What it registers while it is off shows when it is on again. */
  get isActive(): boolean {
    return this.#isActive;
  }

  /** Aborted when the run is over for good, not when the plug-in is only switched off. */
  get signal(): AbortSignal {
    return this.#lifecycle.signal;
  }

  /**
   * Keeps a contribution and shows it while the plug-in is on. Returns a function that takes this one back for good.
   */
  add(contribution: Contribution): () => void {
    if (this.signal.aborted) return () => {};
    this.#contributions.add(contribution);
    if (this.#isActive) this.#call(contribution, 'activate', '注册项挂载失败（已跳过这一项）');
    return () => {
      if (this.#contributions.delete(contribution)) this.#release(contribution);
    };
  }

  activate() {
    if (this.#isActive || this.signal.aborted) return;
    this.#isActive = true;
    for (const each of [...this.#contributions])
      // One of the contributions may have switched the plug-in off.
      if (this.#isActive) this.#call(each, 'activate', 'activate 失败（继续处理其余注册项）');
  }

  deactivate() {
    if (!this.#isActive) return;
    this.#isActive = false;
    for (const each of [...this.#contributions])
      this.#call(each, 'deactivate', 'deactivate 失败（继续处理其余注册项）');
  }

  /** Ends the run. What its code still tries to register is ignored. `next` is the run that follows, if there is one. */
  dispose(next?: ModRun) {
    const contributions = [...this.#contributions].reverse();
    this.#contributions.clear();
    for (const each of contributions) this.#release(each);
    this.#isActive = false;
    this.#lifecycle.abort();
    if (next) for (const each of contributions.reverse()) each.handOver?.(next);
  }

  #release(contribution: Contribution) {
    // A contribution must not be taken back twice: another plug-in may have put something there since.
    const step = contribution.dispose ? 'dispose' : this.#isActive && 'deactivate';
    if (step) this.#call(contribution, step, '释放注册项失败');
  }

  #call(contribution: Contribution, step: 'activate' | 'deactivate' | 'dispose', failure: string) {
    try {
      contribution[step]?.();
    } catch (error) {
      console.error(`[Mod:${this.manifest.id}] ${failure}`, error);
    }
  }
}
