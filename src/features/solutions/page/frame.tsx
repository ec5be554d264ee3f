/** What all business pages have in common: the way back, one sentence, and dark or light. */
import './business.css';
import { ArrowLeft, Lock, Moon, Sun } from 'lucide-preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { theme } from '../../../ui/theme.ts';
import { BrandLogo } from '../../workbench/page/brand.tsx';
import { runCommand } from '../../workbench/page/commands.ts';
import { Part } from '../../workbench/page/part.tsx';
import { businessPage, leaveBusinessPage } from './pages.ts';

/**
 * Draws whichever page businessPage holds, and redraws when that signal changes. The section is
 * keyed by the page's id, so moving to another page builds a new section instead of reusing the
 * old one with its state.
 */
export function BusinessFrame() {
  const page = businessPage.value;
  const content = useRef<HTMLElement>(null);
  // Each page begins at its top, and the keyboard there.
  useLayoutEffect(() => {
    // Runs after the new section is in the document and before it is painted. With no page open
    // the ref is empty and both calls are skipped.
    content.current?.scrollTo(0, 0);
    // The section can take focus from code because of its tabIndex of -1, which also keeps it out
    // of the Tab order.
    content.current?.focus();
  }, [page?.id]);
  // Must stay below the hooks, which have to run in the same order on every render.
  if (!page) return null;
  return (
    <div class="business">
      <header class="business-strip row">
        <BrandLogo size={20} />
        <button id={page.back.id} type="button" class="business-back row" onClick={leaveBusinessPage}>
          <ArrowLeft size={16} />
          {page.back.label}
        </button>
        {page.banner && (
          <p class="business-banner row">
            {page.id === 'data-bridge' && <Lock size={16} />}
            {page.banner}
          </p>
        )}
        <ThemeSwitch />
      </header>
      <section key={page.id} ref={content} class="business-content" aria-label={page.label} tabIndex={-1}>
        <Part view={page.view} label={page.label} />
      </section>
    </div>
  );
}

/**
 * The first entry is the theme's name as the command and the theme signal know it. The label is
 * also built into the button's id, giving enterpriseThemeDarkBtn, so rewording it changes that id.
 */
const THEMES = [
  ['vs-dark', 'Dark', Moon],
  ['vs', 'Light', Sun],
] as const;

/**
 * Sets nothing itself: a click runs the prefs-set-theme command, and the pressed button follows
 * from the theme signal, whoever changed it.
 */
function ThemeSwitch() {
  return (
    <div
      id="enterpriseThemeBar"
      class="business-theme row"
      role="toolbar"
      aria-label="QAV Business Solutions appearance"
    >
      <span>Theme</span>
      <div role="group" aria-label="Color theme">
        {THEMES.map(([name, label, Icon]) => (
          <button
            key={name}
            id={`enterpriseTheme${label}Btn`}
            type="button"
            class="business-theme-choice row"
            aria-label={label}
            aria-pressed={theme.value === name}
            data-tip={`${label} theme`}
            onClick={() => runCommand('prefs-set-theme', { theme: name })}
          >
            <Icon size={14} />
            <span>{label}</span>
          </button>
        ))}
      </div>
    </div>
  );
}
