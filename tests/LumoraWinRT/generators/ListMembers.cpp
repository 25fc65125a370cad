// Runs during the build: lists all members of the library's classes for a test that calls them at random.
//   list_members OUTPUT INCLUDE_FOLDER
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <regex>
#include <string>
#include <vector>

namespace {

struct Member {
  std::string name, parameters;
};

// The members of a class, or of a template of one, whose parameters are names until a class derives from it.
struct Class {
  std::string place, name;
  std::vector<std::string> template_parameters;
  // Such as "ITree<NameTree, NameTreeIterator>".
  std::string base;
  std::vector<Member> members;
};

std::vector<std::string> Split(const std::string& list) {
  static const std::regex separator(" *, *");
  return {std::sregex_token_iterator(list.begin(), list.end(), separator, -1), {}};
}

class HeaderReader {
public:
  explicit HeaderReader(std::vector<Class>& classes) : m_classes(classes) {}

  void Read(const std::filesystem::path& path) {
    std::ifstream file(path);
    std::string text;
    for (std::string line; std::getline(file, line);)
      if (!line.starts_with('#')) text += line.substr(0, line.find("//")) + ' ';
    static const std::regex spaces(" +");
    text = std::regex_replace(text, spaces, " ");

    std::string statement;
    int depth = 0;
    for (const char c : text) {
      depth += (c == '(') - (c == ')');
      if (depth > 0 || (c != '{' && c != '}' && c != ';')) {
        statement += c;
        continue;
      }
      if (c == '{') Open(statement);
      if (c == '}') m_scopes.pop_back();
      if (c == ';') AddMember(statement);
      statement.clear();
    }
  }

private:
  // A namespace, a class, or with neither name nor class anything else.
  struct Scope {
    std::string name;
    std::ptrdiff_t class_index = -1;
  };

  void Open(const std::string& statement) {
    static const std::regex space("^ *namespace ([\\w:]+) *$");
    static const std::regex type(
        "^.*?(?:template <([^>]*)> )?(?:class|struct) (\\w+)(?: final)?(?: : (?:public )?(?:virtual "
        ")?(.*?))? *$");
    std::smatch match;
    if (std::regex_match(statement, match, space)) {
      m_scopes.push_back({match[1]});
    } else if (statement.find("enum ") == statement.npos && std::regex_match(statement, match, type)) {
      Class found{{}, {}, {}, match[3], {}};
      for (const Scope& scope : m_scopes) {
        if (scope.class_index < 0)
          found.place = scope.name;
        else
          found.name += scope.name + "::";
      }
      found.name += match[2];
      if (match[1].matched)
        for (const std::string& parameter : Split(match[1]))
          found.template_parameters.push_back(parameter.substr(parameter.find(' ') + 1));
      m_scopes.push_back({match[2], static_cast<std::ptrdiff_t>(m_classes.size())});
      m_classes.push_back(found);
    } else {
      m_scopes.emplace_back();
    }
  }

  void AddMember(const std::string& statement) {
    static const std::regex function("^.*?virtual .*?(\\w+)\\((.*)\\) = 0 *$");
    static const std::regex default_argument(" = [^,]*");
    std::smatch match;
    if (m_scopes.empty() || m_scopes.back().class_index < 0 || !std::regex_match(statement, match, function))
      return;
    m_classes[m_scopes.back().class_index].members.push_back(
        {match[1], std::regex_replace(match[2].str(), default_argument, "")});
  }

  std::vector<Class>& m_classes;
  std::vector<Scope> m_scopes;
};

}  // namespace

int main(int, char** arguments) {
  std::ofstream output(arguments[1]);
  const std::filesystem::path folder = arguments[2];
  std::vector<std::filesystem::path> headers;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    // Those of the UI layer need a thread of their own.
    const std::string parent = entry.path().parent_path().filename();
    if (entry.path().extension() == ".h" && parent != "View" && parent != "Print")
      headers.push_back(entry.path());
  }
  std::sort(headers.begin(), headers.end());
  std::vector<Class> classes;
  for (const std::filesystem::path& header : headers) {
    output << "#include <" << header.lexically_relative(folder).string() << ">\n";
    HeaderReader(classes).Read(header);
  }
  std::map<std::string, const Class*> templates;
  for (const Class& type : classes)
    if (!type.template_parameters.empty()) templates[type.name] = &type;

  std::string calls;
  for (const Class& type : classes) {
    if (!type.template_parameters.empty()) continue;
    std::vector<Member> members = type.members;
    const std::size_t bracket = type.base.find('<');
    if (const auto base = templates.find(type.base.substr(0, bracket));
        bracket != std::string::npos && base != templates.end()) {
      const std::vector<std::string> values =
          Split(type.base.substr(bracket + 1, type.base.rfind('>') - bracket - 1));
      for (Member member : base->second->members) {
        for (std::size_t i = 0; i < values.size(); ++i)
          member.parameters = std::regex_replace(
              member.parameters, std::regex("\\b" + base->second->template_parameters[i] + "\\b"), values[i]);
        members.push_back(member);
      }
    }
    if (members.empty()) continue;
    std::string name = std::regex_replace(type.name, std::regex("::"), "_");
    // Derived, so that the types of the class are known.
    output << "namespace " << type.place << " {\nstruct " << name << "Members : " << type.name
           << " {\n  static void Add(folivex::MemberList& list) {\n";
    for (const Member& member : members)
      output << "    folivex::Member<" << type.name << ", void(" << member.parameters << ")>::Add(list, \""
             << type.name << "::" << member.name << "\", &" << type.name << "::" << member.name << ");\n";
    output << "  }\n};\n}\n";
    calls += "  " + type.place + "::" + name + "Members::Add(list);\n";
  }
  output << "inline void AddAllMembers(folivex::MemberList& list) {\n" << calls << "}\n";
  return output.flush() ? 0 : 1;
}
