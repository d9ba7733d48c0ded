#include "snapshot/copy/privacy/PrivateNames.h"

#include "snapshot/copy/privacy/NameWords.h"

namespace {

using Category = SensitiveDataCategory;
using Rule = SnapshotSanitizationRule;

struct Signs {
    SensitiveFinding finding;
    /// Found anywhere in a name.
    QStringView parts;
    QStringView words;
    /// A name that ends so is meant whatever the column holds.
    QStringView endings;
};

/// The first that fits counts. The last words of a list are those of other languages.
constexpr Signs allSigns[] {
    { { Category::credential, Rule::redact,
        "Column name looks like a credential or secret and should not be copied verbatim." },
      u"accesscode accesskey accesskeyid activationcode activationkey apikey appkey authcode authkey "
      u"authorizationcode backupcode certificatekey ciphertext clientkey confirmationcode connectionstring "
      u"consumerkey cookie credential databaseurl developerkey encryptionkey hmac invitationcode invitecode keyauth "
      u"licensekey magiclink masterkey merchantkey passcode passphrase passwd password privatekey recoverycode "
      u"resetcode salt secret securekey securityanswer securitycode securitystamp serverkey sessionid sessionkey "
      u"sharedkey signingkey sshkey token totp twofactor verificationcode webhookurl adgangskode contrasena haslo "
      u"heslo kennwort losenord lozinka motdepasse parola passord passwort salasana senha wachtwoord",
      u"authorization bearer cvc cvv dsn jwt mfaseed otp otpseed pass pin pw pwd totp mdp",
      u"apikey cvc cvv otp passcode password passwordhash pin privatekey secret securityanswer securitycode token" },
    { { Category::email, Rule::fakeEmail, "Column name looks like an email address." },
      u"email emailid mailaddress replyto sentfrom sentto correo courriel epost postaelettronica",
      u"bcc cc eml mail",
      u"email emailaddress" },
    { { Category::ipAddress, Rule::fakeIPAddress, "Column name looks like an IP address." },
      u"forwardedfor remoteaddr",
      u"ip ipaddr ipaddress ipv",
      u"ip ipaddress" },
    { { Category::phone, Rule::fakePhone, "Column name looks like a telephone number." },
      u"contactno contactnumber homeno landline mobile msisdn officeno phone whatsapp cellulare celular mobilnummer "
      u"telefon telefoon",
      u"cell fax gsm mob tel handy mobil movil portable tlf",
      u"contactno contactnumber fax mobile mobileno mobilenumber mobno phno phone phoneno phonenumber tel telno "
      u"whatsapp celular handy movil telefon telefone telefono" },
    { { Category::birthDate, Rule::shiftDate, "Column name looks like a date of birth." },
      u"birthdate birthday dateofbirth fodelsedatum fodselsdato geboorte geburt nacimiento naissance nascimento "
      u"nascita urodzenia",
      u"dob",
      u"birth birthdate birthday birthdt birthmonth birthtime birthyear born bornon dateofbirth dob dobdt dtnasc "
      u"fodelsedatum fodselsdato geboortedatum geburtsdatum geburtstag nacimiento naissance nascimento nascita "
      u"urodzenia" },
    { { Category::identity, Rule::redact, "Column name looks like the number of a person, an account or a card." },
      u"accountholder accountno accountnumber acctno acctnum achrouting advertisingid bankaccount card ccnumber "
      u"ccowner citizenid deviceid driverlicense driverslicense drivinglicence identificationid identificationnumber "
      u"identitynumber insuranceid insuranceno insurancenumber insuredid lastdigits lastfour licencenumber licenseno "
      u"licensenumber licenseplate macaddr medicalrecord nationalid nationalinsurance numberplate passport passportid "
      u"personalid routingnumber socialinsurance socialsecurity sortcode taxid taxnumber taxpayer taxpayerid taxvat "
      u"vatid vatnumber ausweis bankleitzahl cartao cedula codicefiscale cuentabancaria fodselsnummer kontoinhaber "
      u"kontonr kontonummer numerkonta numerocarte numerocompte partitaiva pasaporte passeport personalnummer "
      u"personnummer rekeningnummer securitesociale sozialversicherung steuerid steuernummer tarjeta "
      u"versicherungsnummer",
      u"aadhaar bic bsn cpf curp dni ein gstin iban iccid idnumber imei imsi mrn nhsnumber nie nif nin ninumber pan "
      u"pesel rfc "
      u"sin sinid ss ssn ssnid swift tin vat vin visa blz cnpj nip nir rg rib rut",
      u"aadhaar accountno accountnumber acctno bankaccount bsn cardlast cardno cardnumber ccnum cpf creditcard dni "
      u"iban identitynumber imei insurancenumber licenceno licenseno licensenumber mac macaddress nationalid "
      u"nationalidnumber nin pan passport passportno passportnumber routingno routingnum routingnumber socialsecurity "
      u"socialsecuritynumber ssn ssnlast ssnnum taxnumber vatnumber cedula kontonummer personnummer rekeningnummer "
      u"rut" },
    { { Category::personName, Rule::fakeName, "Column name looks like a person's name." },
      u"changedby completename createdby deletedby displayname familyname firstname forename fullname givenname "
      u"lastname legalname loginid loginname maidenname middlename modifiedby nickname preferredname realname "
      u"screenname surname updatedby username achternaam apellido benutzername cognome efternamn etternavn fornamn "
      u"fornavn gebruikersnaam nachname nazwisko nombrecompleto nomcomplet nomdefamille nomecompleto nomfamille "
      u"prenom sobrenome titulaire tussenvoegsel voornaam vorname",
      u"actor author fn fname ln lname login mname nick owner sender imie usuario",
      {} },
    { { Category::postalAddress, Rule::redact, "Column name looks like a postal address." },
      u"address addrline apartment housenumber lineone linetwo linethree postalcode postcode street suburb village "
      u"zipcode adres anschrift "
      u"bairro ciudad codepostal codigopostal direccion domicilio endereco hausnummer huisnummer indirizzo kodpocztowy "
      u"logradouro miasto postleitzahl postnummer poststed straat strasse ulica wohnort woonplaats",
      u"addr adr city cty pcd town zip calle cap cep cidade citta gata ort plz rue ville",
      u"postalcode postcode zip zipcode cep codepostal codigopostal plz postleitzahl" },
    { { Category::unknown, Rule::preserve, "Column name suggests personal or secret data." },
      u"account allerg appleuserid avatar backup biometric birth bloodgroup bloodtype citizenship compensation "
      u"contactperson coordinates diagnos disabilit emergencycontact encrypted ethn facebook facebookid fingerprint "
      u"gender geolocation googleid googlesub handicap hash hourlyrate immuniz income instagram labresult latitude "
      u"linkedin longitude marital maritalstatus medical medication nationalit nextofkin oauthuid openid payrate "
      u"photo physician picture prescription profilepic recipient religio resume salary sexualorientation signature "
      u"skype symptom telegram telegramid testresult twitter twitterid unionid useragent vaccin whodunnit workpermit "
      u"ansprechpartner empfaenger empfanger familienstand geschlecht geslacht groupesanguin hausarzt krankenkasse "
      u"medecin salaire salario stipendio sueldo unterschrift",
      u"contact diag diagcode doctor endpoint fbid geo hiv hivstatus icd identifier insta lat lng lon plate race sal "
      u"sex uid "
      u"wage clave gehalt genero lonn sesso sexe sexo",
      u"age basepay compensation creditscore gender hourlyrate income lat latitude lng lon long longitude networth "
      u"payrate sal salary sex wage gehalt lonn salaire salario stipendio sueldo" },
};

bool fit(const Signs &signs, const NameWords &name, ColumnContent content, bool onlyAtEnd)
{
    if (name.endIn(signs.endings))
        return true;
    if (content == ColumnContent::single)
        return false;
    if (onlyAtEnd)
        return name.endIn(signs.parts) || name.endIn(signs.words);
    return name.contain(signs.parts) || name.include(signs.words)
        || (signs.finding.category == Category::personName && name.namePerson());
}

}

const SensitiveFinding *findPrivateName(const NameWords &name, ColumnContent content)
{
    const bool onlyAtEnd = content == ColumnContent::nested || name.endInAspect();
    const auto found
        = std::ranges::find_if(allSigns, [&](const Signs &signs) { return fit(signs, name, content, onlyAtEnd); });
    return found == std::end(allSigns) ? nullptr : &found->finding;
}

bool isNameOfFreeText(const NameWords &name)
{
    return !name.endInAspect()
        && (name.contain(u"biograph comment complaint customfield feedback instruction noncoded remark bemerkung "
                         u"kommentar observac observation opmerking cvtext")
            || name.include(u"answer bio csv custom cv note reason nota notiz")
            || name.endIn(
                u"about aboutme after arg argument attribute before body caption change config content cooked csvline "
                u"cv data description "
                u"detail diff document dump error exception excerpt extra from header history html info json letter "
                u"log "
                u"memo message meta metadata msg new note object old output param parameter payload properties query "
                u"querystring question raw reason referer referrer reply request response result review row snapshot "
                u"sql stacktrace statement subject summary text to transcript value xml"));
}

bool isNameBesidePerson(const NameWords &name)
{
    return name.endInPeople() || name.include(u"nombre nome")
        || name.endIn(u"blog company first handle homepage initial last location middle name nm no nr num number slug "
                      u"title url website empresa firma imie naam namn navn nom numero nummer");
}
