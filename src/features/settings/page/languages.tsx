/*
 * Draws the languages panel, which is fixed text cut into a list, and below it the legend of the
 * explorer's file icons.
 */
import { IconLegend } from '../../../ui/file-icon.tsx';
import { Card } from './card.tsx';

/**
 * Split at a comma followed by a space, so each separator needs both. The names also serve as keys
 * and must not repeat.
 */
const LANGUAGES =
  'JavaScript, TypeScript, HTML, CSS, SCSS, Less, JSON, Markdown, YAML, XML, Python, PHP, Java, Kotlin, C, C++, C#, F#, Visual Basic, Go, Rust, Swift, Dart, Ruby, Scala, Elixir, Clojure, CoffeeScript, Perl, Lua, R, SQL, GraphQL, Protocol Buffers, Solidity, Shell, PowerShell, Batch, Dockerfile, INI';

export function LanguagesPane() {
  return (
    <>
      <Card title="Languages" about="The editor colours and completes these.">
        <ul class="settings-languages">
          {LANGUAGES.split(', ').map((name) => (
            <li key={name}>{name}</li>
          ))}
        </ul>
      </Card>
      <Card title="File icon legend" about="What the marks in the explorer stand for.">
        <IconLegend />
      </Card>
    </>
  );
}
