# It needs no library, since the program would have that too.
$stdout.sync = true

module DEBUGGER__::KuvIde
  SESSION = DEBUGGER__::SESSION

  class << self
    def breakpoints(places)
      SESSION.delete_bp
      places.each { |at| SESSION.add_line_breakpoint(at[:filePath], at[:line]) if File.exist?(at[:filePath]) }
      answer 'null'
    end

    def look(here, watches)
      frames = DEBUGGER__::ThreadClient.current.instance_variable_get(:@target_frames).select(&:iseq)
      variables = here.local_variables - %i[_return _raised]
      variables.unshift(:self) unless here.receiver.equal?(TOPLEVEL_BINDING.receiver)
      answer "{\"frames\":#{list(frames) { |frame| place(frame) }}," \
        "\"variables\":#{list(variables) { |name| known(name) { name == :self ? here.receiver : here.local_variable_get(name) } }}," \
        "\"watches\":#{list(watches) { |name| known(name) { here.eval(name) } }}}"
    end

    def fail_at(error)
      return if !error || SystemExit === error || SignalException === error
      puts "Uncaught #{error.class}: #{error.message}"
      # What fails in a library shows where the person's own code has called it.
      frames = error.instance_variable_get(:@__debugger_postmortem_frames) || []
      own = frames.drop_while { |frame| !frame.iseq || DEBUGGER__::CONFIG[:skip_path].any? { |path| path.match?(frame.realpath.to_s) } }
      frames.replace(own) if own.any?
      SESSION.enter_postmortem_session(error)
    end

    private

    def answer(json) = print("\n__KUV_VAR__:#{json}\n")
    def list(all, &show) = "[#{all.map(&show).join(',')}]"

    def text(value)
      plain = value.encode('UTF-8', invalid: :replace, undef: :replace).scrub
      "\"#{plain.gsub(/["\\\x00-\x1f]/) { |sign| format('\\u%04x', sign.ord) }}\""
    end

    def place(frame)
      path = frame.location.absolute_path || frame.path
      "{\"name\":#{text(frame.location.label)},\"path\":#{text(path)},\"line\":#{frame.location.lineno}}"
    end

    def known(name)
      "{\"name\":#{text(name.to_s)},\"value\":#{text(yield.inspect[0, 2000])}}"
    rescue Exception => error
      reason = "#{error.class}: #{error.message.lines.first&.chomp}"
      "{\"name\":#{text(name.to_s)},\"value\":#{text(reason)},\"isError\":true}"
    end
  end
end

DEBUGGER__::SESSION.instance_variable_get(:@ui).define_singleton_method(:readline) do |*|
  print '(rdbg) '
  (STDIN.gets || 'q!').force_encoding('UTF-8').strip
end
# Stepping stays in the person's own code. Its frames are listed below "~".
DEBUGGER__::CONFIG[:skip_path] = [/\A(?!#{Regexp.escape(File.join(Dir.pwd, ''))}|~)/]
DEBUGGER__::SESSION.postmortem = true
at_exit { DEBUGGER__::KuvIde.fail_at($!) }
