/** Ends a test run with one plain line that people and machines read alike, after the tests that passed by luck. */
export default class ClosingLine {
  onTestRunEnd(modules) {
    const count = { passed: 0, failed: 0, skipped: 0 };
    const unsteady = [];
    for (const module of modules) {
      for (const test of module.children.allTests()) {
        count[test.result().state]++;
        if (test.diagnostic()?.flaky) unsteady.push(`  ${module.relativeModuleId} > ${test.fullName}`);
      }
      if (module.errors().length > 0) count.failed++;
    }
    if (unsteady.length) console.log(['Passed only at a later try, to be mended:', ...unsteady].join('\n'));
    const skipped = count.skipped ? `, ${count.skipped} skipped` : '';
    console.log(`${count.passed} passed, ${count.failed} failed${skipped}`);
  }
}
